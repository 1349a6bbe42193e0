import { desktop } from '../../shared/desktop.ts';

/** What breaks in this page stands in the desktop's diagnostics, where somebody who helps can read it. */
export function reportFailures(): void {
  const report = (cause: unknown) => {
    const error = cause instanceof Error ? cause : new Error(String(cause));
    const entry = {
      level: 'error' as const,
      area: 'Controller',
      code: 'PAGE_FAILED',
      title: 'Something in the controller failed',
      message: error.message,
      suggestion: 'Load the page again if something no longer answers; what is on air stays on air.',
      details: { stack: error.stack },
    };
    desktop?.reportDiagnostic(entry).catch(() => {}); // nobody is left to tell
  };
  window.addEventListener('error', ({ error, message }) => report(error ?? message));
  window.addEventListener('unhandledrejection', ({ reason }) => report(reason));
}
