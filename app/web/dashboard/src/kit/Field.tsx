import type { ComponentProps } from 'react';

export const Input = ({ className = '', ...rest }: ComponentProps<'input'>) => (
  <input type="text" dir="auto" className={`input ${className}`} {...rest} />
);

/** The caption of the field whose id is given. */
export const Label = ({ htmlFor, children, ...rest }: ComponentProps<'label'> & { htmlFor: string }) => (
  <label htmlFor={htmlFor} {...rest}>
    {children}
  </label>
);

/** An input below its caption. */
export const Field = ({ label, id, ...rest }: { label: string; id: string } & ComponentProps<'input'>) => (
  <div className="f">
    <Label htmlFor={id}>{label}</Label>
    <Input id={id} {...rest} />
  </div>
);
