interface Options {
  /** Stands in place of a picture. */
  fallback: string;
  size?: 'sm' | 'default';
}

export const Avatar = ({ fallback, size = 'default' }: Options) => (
  <span className="avatar" data-size={size}>
    {fallback}
  </span>
);
