import { copyText } from '../../../pages/shared/desktop.ts';

/** A part of the page, which its template surely has. */
export const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** A copy of one of the page's templates, with these texts in its `data-text` places. */
export function copyOf(template: string, texts: Record<string, string> = {}): HTMLElement {
  const { content } = part<HTMLTemplateElement>(template);
  const copy = content.firstElementChild!.cloneNode(true) as HTMLElement;
  write(copy, texts);
  return copy;
}

export function write(copy: HTMLElement, texts: Record<string, string>): void {
  for (const [name, text] of Object.entries(texts)) copy.querySelector(`[data-text=${name}]`)!.textContent = text;
}

/**
 * The page's markup calls what is offered here by its name, as in `onclick="showCreateTeamModal()"`. Until then such a
 * key would do nothing, so it waits, disabled.
 */
export function offer(operations: Record<string, (...values: never[]) => unknown>): void {
  Object.assign(window, operations);
  for (const key of document.querySelectorAll<HTMLButtonElement>('button[onclick]:disabled'))
    if (key.getAttribute('onclick')!.replace(/\(.*/, '') in operations) key.disabled = false;
}

export const openDialog = (id: string) => part<HTMLDialogElement>(id).showModal();
export const closeDialog = (id: string) => part<HTMLDialogElement>(id).close();

/** Nothing that was typed stays in a closed dialog, also when Escape closed it. */
export function emptyClosedDialogs(): void {
  const empty = ({ target }: Event) => (target as Element).querySelector('form')?.reset();
  document.addEventListener('close', empty, { capture: true });
}

/** A line that is only there when it has something to say. */
export function say(id: string, words = ''): void {
  part(id).textContent = words;
  part(id).hidden = !words;
}

/** Sends what was typed into a form. Who presses again meanwhile doesn't send it twice. */
export async function submit<Outcome>(
  event: SubmitEvent,
  send: (typed: Record<string, string>) => Promise<Outcome>,
): Promise<Outcome | undefined> {
  event.preventDefault();
  const form = event.target as HTMLFormElement;
  if (form.ariaBusy === 'true') return;
  form.ariaBusy = 'true';
  try {
    return await send(Object.fromEntries(new FormData(form)) as Record<string, string>);
  } finally {
    form.ariaBusy = 'false';
  }
}

/** Browsers refuse it to pages that came over an open network. */
export const copy = (text: string): Promise<boolean> =>
  copyText(text).then(
    () => true,
    () => false,
  );
