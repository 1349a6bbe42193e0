import type { Page } from 'playwright-core';

/** Presses a key of the controller's bottom row once it is on: what an output shows, a controller may hear a moment later. */
export async function pressKey(controller: Page, key: 'F1' | 'F2'): Promise<void> {
  await controller.getByRole('button', { name: new RegExp(`^${key} `), disabled: false }).waitFor();
  await controller.keyboard.press(key);
}
