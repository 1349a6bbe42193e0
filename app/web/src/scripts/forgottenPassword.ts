const KEPT = 'forgottenPassword';

/** Who came in with a recovery code can't name the password when choosing a new one. This tab remembers it. */
export const forgottenPassword = {
  note: () => sessionStorage.setItem(KEPT, 'true'),
  isNoted: () => sessionStorage.getItem(KEPT) === 'true',
  clear: () => sessionStorage.removeItem(KEPT),
};
