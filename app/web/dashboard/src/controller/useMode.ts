import { useState } from 'react';

/** Something that is on or off, and says which when it is changed. */
export function useMode(on: string, off: string) {
  const [isOn, setOn] = useState(false);
  const toggle = () => {
    setOn(!isOn);
    alert(isOn ? off : on);
  };
  return [isOn, toggle] as const;
}
