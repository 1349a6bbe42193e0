/** How an export ends that somebody cancelled. */
export function cancelled(): Error {
  const error = new Error('Export cancelled');
  error.name = 'AbortError';
  return error;
}
