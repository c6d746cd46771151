/**
 * Script that adds the function `timeOfDrawing` to the page. It measures how many milliseconds a change takes to be
 * drawn.
 */
export const timeOfDrawing = `globalThis.timeOfDrawing = async change => {
  await new Promise(requestAnimationFrame)
  const began = performance.now()
  change()
  document.body.getBoundingClientRect()
  return performance.now() - began
}`
