/** Installs the Debian packages that are missing. */
export function installDebianPackages(names: readonly string[]): void
