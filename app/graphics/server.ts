const MODULE = import.meta.url;

/** Where a graphic comes from. A module that a page made of a text has an address inside the server's. */
export const SERVER = new URL('/', MODULE.replace(/^blob:/, ''));
