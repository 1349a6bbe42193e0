import type { Page } from 'playwright-core';

/** How long the selected row stays on air. */
export const lengthOn = (controller: Page) => controller.getByLabel('Fields').getByLabel('Length');

/** Lets the selected row stay on air until it is taken out, however long a busy machine needs to look at it. */
export async function keepOnAir(controller: Page): Promise<void> {
  await lengthOn(controller).fill('');
  await controller.keyboard.press('Enter');
}

/** Presses a key of the bottom row once it is on: what an output shows, a controller may hear a moment later. */
export async function pressKey(controller: Page, key: 'F1' | 'F2' | 'F3' | 'F4'): Promise<void> {
  await controller.getByRole('button', { name: new RegExp(`^${key} `), disabled: false }).waitFor();
  await controller.keyboard.press(key);
}
