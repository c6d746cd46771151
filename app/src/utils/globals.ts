/** Names under which pages, journeys and the browser console reach these functions. */
declare global {
  // `var` is required: `let` or `const` would not become a property of `globalThis`. `typeof
  // import` takes over the type without loading the module.
  var TOAST_MIN_DURATION_MS: typeof import('./toast.ts').TOAST_MIN_DURATION_MS
  var resolveToastDuration: typeof import('./toast.ts').resolveToastDuration
  var showToast: typeof import('./toast.ts').showToast
  var showSuccess: typeof import('./toast.ts').showSuccess
  var showWarning: typeof import('./toast.ts').showWarning
  var showError: typeof import('./toast.ts').showError
  // The value exists only after `empty-state.ts` has run, since its last statement assigns it.
  var showEmpty: typeof import('./empty-state.ts').showEmpty
  var showLoading: typeof import('./loading-overlay.ts').showLoading
  var hideLoading: typeof import('./loading-overlay.ts').hideLoading
  var DialogManager: typeof import('./dialog-manager.ts').DialogManager
  // Callers should share this instance: another `DialogManager` has its own `isShowing` and would
  // not notice a dialog opened here.
  var dialogManager: typeof import('./dialog-manager.ts').dialogManager
  var translateProgressMessage: typeof import('./progress-texts.ts').translateProgressMessage
  var formatSize: typeof import('./format.ts').formatSize
  var validateEmail: typeof import('./validators.ts').validateEmail
  var validateOrderId: typeof import('./validators.ts').validateOrderId
  var validateStreamerId: typeof import('./validators.ts').validateStreamerId
  var vtsShortcutKeys: typeof import('./vts-keys.ts').vtsShortcutKeys
}
