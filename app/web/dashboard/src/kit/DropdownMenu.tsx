/*
 * Builds a menu from parts that share one open state through context. The trigger toggles it, the
 * content is drawn only while it is open, and an item closes it after its own handler has run.
 * Listeners for Escape and for a press outside exist just while the menu is open.
 */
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

/**
 * Parts outside a DropdownMenu get this default: a closed menu that cannot be opened.
 */
const Menu = createContext<MenuState>({ isOpen: false, setOpen() {} });

export function DropdownMenu({ children }: { children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  const holder = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return;
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      setOpen(false);
      // Focus goes back to the trigger, found by the aria-expanded set on it, as an item that had
      // the focus is about to vanish.
      holder.current?.querySelector<HTMLElement>('[aria-expanded]')?.focus();
    };
    addEventListener('keydown', close);
    return () => removeEventListener('keydown', close);
  }, [isOpen]);
  return (
    <Menu value={{ isOpen, setOpen }}>
      <div className="dropdown" ref={holder}>
        {children}
      </div>
    </Menu>
  );
}

/** Its child opens and closes the menu. */
export function DropdownMenuTrigger({ children }: { children: ReactElement<ComponentProps<'button'>> }) {
  const { isOpen, setOpen } = useContext(Menu);
  // These props win over the child's own, so an onClick set on the child never runs. The child
  // must hand aria-expanded on to its element, since both closing listeners search for it.
  return cloneElement(children, { 'aria-expanded': isOpen, onClick: () => setOpen(!isOpen) });
}

export function DropdownMenuContent({
  side = 'bottom',
  className = '',
  ...rest
}: { side?: 'bottom' | 'top' } & ComponentProps<'div'>) {
  const { isOpen, setOpen } = useContext(Menu);
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return;
    const closeOutside = ({ target }: MouseEvent) => {
      // Its trigger closes it by itself, and would open it again.
      const isHandled = panel.current?.contains(target as Node) || (target as Element).closest('[aria-expanded]');
      if (!isHandled) setOpen(false);
    };
    document.addEventListener('mousedown', closeOutside);
    return () => document.removeEventListener('mousedown', closeOutside);
  }, [isOpen, setOpen]);
  if (!isOpen) return null;
  return <div className={`dropdown-panel ${side} ${className}`} ref={panel} {...rest} />;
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
