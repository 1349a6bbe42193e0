/** Says in a form's message area how it went. */
export function showAlert(element: HTMLElement | null, message: string, kind: 'success' | 'error'): void {
  if (!element) return;
  element.className = `alert alert-${kind}`;
  element.textContent = message;
  element.hidden = false;
}

export function hideAlert(element: HTMLElement | null): void {
  if (element) element.hidden = true;
}

export const alertArea = () => document.getElementById('alert');

/** For requests that never arrived, and answers that nobody can read. */
export const FAILED = 'An error occurred. Please try again.';
