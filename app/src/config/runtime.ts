let shellRunsHere = false;

/** The desktop shell calls this before it loads the server into its own process. */
export function enterDesktopShell(): void {
  shellRunsHere = true;
}

/** Whether the database belongs to somebody who has no administrator, and is mended as far as possible. */
export function hasNoAdministrator(): boolean {
  return isDesktopRuntime() || process.env.TORVA_OWN_SERVICE === 'true';
}

/** Whether this process serves one operator's desktop rather than the hosted service. */
export function isDesktopRuntime(): boolean {
  return shellRunsHere || process.env.TORVA_DESKTOP === 'true';
}
