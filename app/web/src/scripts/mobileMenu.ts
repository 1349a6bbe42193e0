/** On small screens the header's menu opens and closes by its button. */
export function initializeMobileMenu(): void {
  const toggle = document.querySelector<HTMLElement>('.mobile-menu-toggle');
  const menu = document.querySelector('.nav-menu');
  // Pages without the button or the menu get no listeners.
  if (!toggle || !menu) return;

  const isOpen = () => toggle.getAttribute('aria-expanded') === 'true';
  const show = (open: boolean) => {
    toggle.setAttribute('aria-expanded', String(open));
    menu.classList.toggle('active', open);
  };

  toggle.addEventListener('click', () => show(!isOpen()));
  document.addEventListener('click', ({ target }) => {
    const pressed = target as Element;
    // A press on a link or button in the menu closes it, one beside them doesn't. The toggle must
    // count as staying: its own listener runs first, and closing here would undo its opening.
    const stays = menu.contains(pressed) ? !pressed.closest('a, button') : toggle.contains(pressed);
    if (!stays) show(false);
  });
  document.addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape' || !isOpen()) return;
    // Focus inside the closing menu goes back to its button; focus elsewhere is left alone.
    if (menu.contains(document.activeElement)) toggle.focus();
    show(false);
  });
}
