import type { AriaAttributes } from 'react';

/** A file name that keeps its end when there is no room: takes differ there. */
export function FileName({ name, ...others }: { name: string } & AriaAttributes) {
  const end = name.search(/[\s_-][^\s_-]{0,12}$|\.[^.]*$/);
  return (
    <b className="file" dir="auto" title={name} {...others}>
      <span>{name.slice(0, end < 0 ? undefined : end)}</span>
      {end >= 0 && <span>{name.slice(end)}</span>}
    </b>
  );
}
