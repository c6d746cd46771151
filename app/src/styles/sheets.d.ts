/**
 * Lets TypeScript accept imports of style sheets, which have no types of their own.
 */
declare module '*.css'
