/** Gives the page a function that measures in milliseconds how long it takes to draw a change. */
export const timeOfDrawing = `globalThis.timeOfDrawing = async change => {
  await new Promise(requestAnimationFrame)
  const began = performance.now()
  change()
  document.body.getBoundingClientRect()
  return performance.now() - began
}`
