import { type ComponentProps, useState } from 'react';

interface Options {
  src?: string;
  alt?: string;
  fallback?: string;
  size?: 'sm' | 'default' | 'lg';
}

/** A round picture; letters where there is none. */
export function Avatar({ src, alt = '', fallback, size = 'default', ...rest }: Options & ComponentProps<'span'>) {
  const [hasFailed, setFailed] = useState(false);
  return (
    <span className="avatar" data-size={size} {...rest}>
      {src && !hasFailed ? (
        <img src={src} alt={alt} onError={() => setFailed(true)} />
      ) : (
        fallback || alt.charAt(0).toUpperCase() || '?'
      )}
    </span>
  );
}
