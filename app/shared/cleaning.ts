/**
 * Pages of the desktop are open for months. On its own the browser cleans up only when much has gathered, and a page
 * stands for a quarter of a second meanwhile; little at a time takes less than a picture. So they ask for it, by the
 * function that this switch gives them.
 */
export const CLEANS_WHEN_ASKED = '--js-flags=--expose-gc-as=collectGarbage';
export const THOROUGHLY = { type: 'major', flavor: 'last-resort', execution: 'async' } as const;
