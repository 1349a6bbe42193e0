const LONGEST = 254;
/** Takes as long as the text, whatever it holds: strangers send it. */
const FORM = /^[^\s@]+@[^\s@][^\s@.]*\.[^\s@]+$/;

export const isEmailAddress = (text: string): boolean => text.length <= LONGEST && FORM.test(text);
