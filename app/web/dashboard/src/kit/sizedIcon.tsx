import type { LucideIcon } from 'lucide-react';

interface Options {
  className?: string;
  size?: number;
}

/** An icon of the kit as a component of ours, as large as the text beside it. */
export const sizedIcon =
  (Icon: LucideIcon) =>
  ({ className, size = 16 }: Options) => (
    <Icon className={className} style={{ width: size, height: size, fontSize: size }} />
  );
