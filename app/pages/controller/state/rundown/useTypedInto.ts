import { type FocusEvent, useState } from 'react';
import { isTyping } from '../keyboard.ts';

/**
 * What a form is about: `current`, but for as long as somebody types into the form whatever it was when they began.
 * A field that went away under its typist would leave the rest of the word to the keys of the rundown.
 */
export function useTypedInto<About>(current: About) {
  const [typed, setTyped] = useState<{ about: About } | null>(null);
  const about = typed ? typed.about : current;
  return {
    about,
    isTyped: typed !== null,
    watch: {
      onFocus: ({ target }: FocusEvent) => isTyping(target) && setTyped({ about }),
      onBlur: ({ relatedTarget, currentTarget }: FocusEvent) =>
        !currentTarget.contains(relatedTarget) && setTyped(null),
    },
  };
}
