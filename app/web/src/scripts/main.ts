import { logout } from './logout.ts';
import { initializeMobileMenu } from './mobileMenu.ts';
import { offer } from './page.ts';

/** Sections marked `reveal` come into view once, when they are scrolled to. */
function initializeRevealMotion(): void {
  const sections = document.querySelectorAll('.reveal');
  if (!sections.length) return;
  document.body.classList.add('motion-ready');
  const reveal = (section: Element) => section.classList.add('is-visible');
  if (matchMedia('(prefers-reduced-motion: reduce)').matches || !('IntersectionObserver' in window)) {
    sections.forEach(reveal);
    return;
  }
  const observer = new IntersectionObserver(
    (changes) => {
      for (const { target } of changes.filter(({ isIntersecting }) => isIntersecting)) {
        reveal(target);
        observer.unobserve(target);
      }
    },
    { threshold: 0.14, rootMargin: '0px 0px -40px' },
  );
  for (const section of sections) observer.observe(section);
}

offer({ logout });

// A module script runs once the document has been parsed.
initializeMobileMenu();
initializeRevealMotion();
console.log('Torva web application initialized');
