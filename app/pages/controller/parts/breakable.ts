/** A file name has no spaces, but parts. */
export const breakable = (name = '') => name.replace(/[_-]/g, '$&\u200b');
