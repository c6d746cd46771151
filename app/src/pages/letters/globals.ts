/** Names under which the letters are reached from each other, from journeys and the browser console. */
declare global {
  var douyinPage: import('./letters-page.ts').DouyinPage
}
