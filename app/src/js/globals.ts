/** Names under which pages, journeys and the browser console reach the shell and the pages. */
declare global {
  var App: typeof import('./app.ts').App
  var app: import('./app.ts').App
  var modelsPage: typeof import('../pages/models/models-page.ts').modelsPage
  var modelsActions: typeof import('../pages/models/models-actions.ts').modelsActions
}
