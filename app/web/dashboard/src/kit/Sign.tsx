import type { LucideIcon } from 'lucide-react';

/** An emoji of a text, drawn in the line of the other icons. */
export const Sign = ({ icon: Icon, children }: { icon: LucideIcon; children: string }) => (
  <i className="sign" aria-hidden="true">
    {children}
    <Icon size={17} />
  </i>
);
