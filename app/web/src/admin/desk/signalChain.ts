/*
 * Works out from the shared state and the campaign form which step a broadcast has reached, and
 * marks the steps on the page.
 */
import { part } from './page.ts';
import { state } from './state.ts';

const STEPS = ['audience', 'compose', 'preview', 'deliver'];

/** Shows how far the broadcast has come. */
export function updateSignalChain(): void {
  const isShown = state.view === 'broadcasts';
  // At -1 no step is current, and none counts as passed.
  const active = isShown ? STEPS.indexOf(currentStep()) : -1;
  const hasAudience = isShown && part<HTMLSelectElement>('campaignAudience').value !== '';
  for (const [at, name] of STEPS.entries()) {
    const step = document.querySelector(`[data-signal-step=${name}]`)!;
    step.ariaCurrent = at === active ? 'step' : null;
    // An audience that is chosen while the subject is still empty makes the first step both
    // current and complete.
    step.classList.toggle('complete', at < active || (name === 'audience' && hasAudience));
  }
}

/**
 * The order decides: an open review outranks the preview, and both outrank the subject.
 */
function currentStep(): string {
  if (state.reviewOpen) return 'deliver';
  if (state.builderView === 'preview') return 'preview';
  return part<HTMLInputElement>('campaignSubject').value.trim() ? 'compose' : 'audience';
}
