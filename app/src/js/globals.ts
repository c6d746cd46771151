/** Names under which pages, journeys and the browser console reach the shell. */
declare global {
  var App: typeof import('./app.ts').App
  var app: import('./app.ts').App
}
