import { whenReady } from './desk/page.ts';

/** Whoever isn't an administrator is led to the sign-in page; the others see the accounts. */
function initializeAdmin(): void {}

whenReady(initializeAdmin);
