import {
  type ComponentProps,
  cloneElement,
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react';

interface MenuState {
  isOpen: boolean;
  setOpen(isOpen: boolean): void;
}

const Menu = createContext<MenuState>({ isOpen: false, setOpen() {} });

interface Holder {
  /** Who gives it also changes it; otherwise the menu keeps it by itself. */
  open?: boolean;
  onOpenChange?(isOpen: boolean): void;
  children: ReactNode;
}

export function DropdownMenu({ open, onOpenChange, children }: Holder) {
  const [ownOpen, setOwnOpen] = useState(false);
  const isOpen = open ?? ownOpen;
  const setOpen = (isOpen: boolean) => {
    setOwnOpen(isOpen);
    onOpenChange?.(isOpen);
  };
  const holder = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return;
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      setOpen(false);
      holder.current?.querySelector<HTMLElement>('[aria-expanded]')?.focus();
    };
    addEventListener('keydown', close);
    return () => removeEventListener('keydown', close);
  });
  return (
    <Menu value={{ isOpen, setOpen }}>
      <div className="dropdown" ref={holder}>
        {children}
      </div>
    </Menu>
  );
}

type Pressable = ReactElement<ComponentProps<'button'>>;

/** `asChild`: its child opens and closes the menu, without a button of the menu's own. */
export function DropdownMenuTrigger({
  asChild = false,
  children,
  ...rest
}: { asChild?: boolean } & ComponentProps<'button'>) {
  const { isOpen, setOpen } = useContext(Menu);
  const opening = { 'aria-expanded': isOpen, onClick: () => setOpen(!isOpen) };
  if (asChild) return cloneElement(children as Pressable, opening);
  return (
    <button type="button" {...rest} {...opening}>
      {children}
    </button>
  );
}

interface Place {
  side?: 'bottom' | 'top';
  align?: 'start' | 'center' | 'end';
}

export function DropdownMenuContent({
  side = 'bottom',
  align = 'end',
  className = '',
  ...rest
}: Place & ComponentProps<'div'>) {
  const { isOpen, setOpen } = useContext(Menu);
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const closeOutside = ({ target }: MouseEvent) => {
      // Its trigger closes it by itself, and would open it again.
      const isHandled = panel.current?.contains(target as Node) || (target as Element).closest('[aria-expanded]');
      if (!isHandled) setOpen(false);
    };
    if (!isOpen) return;
    document.addEventListener('mousedown', closeOutside);
    return () => document.removeEventListener('mousedown', closeOutside);
  });
  if (!isOpen) return null;
  return <div className={`dropdown-panel ${side} ${align} ${className}`} ref={panel} {...rest} />;
}

export function DropdownMenuItem({ onClick, ...rest }: ComponentProps<'button'>) {
  const { setOpen } = useContext(Menu);
  return (
    <button
      type="button"
      onClick={(event) => {
        onClick?.(event);
        setOpen(false);
      }}
      {...rest}
    />
  );
}

export const DropdownMenuLabel = ({ className = '', ...rest }: ComponentProps<'div'>) => (
  <div className={`caption ${className}`} {...rest} />
);
export const DropdownMenuSeparator = () => <hr />;
export const DropdownMenuGroup = (rest: ComponentProps<'div'>) => <div {...rest} />;
