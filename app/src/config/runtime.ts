let shellRunsHere = false;

/** The desktop shell calls this before it loads the server into its own process. */
export function enterDesktopShell(): void {
  shellRunsHere = true;
}

/** Whether this process serves one operator's desktop rather than the hosted service. */
export function isDesktopRuntime(): boolean {
  return shellRunsHere || process.env.TORVA_DESKTOP === 'true';
}
