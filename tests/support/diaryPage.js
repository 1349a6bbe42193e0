// Runs in a controller's page, and hears of everything before the page does.
const selected = () => Number(document.querySelector('.run li[aria-current]')?.dataset.key);
const isGone = () => document.querySelector('.form h2 small')?.textContent === 'No longer in this rundown';
const isLeft = () => document.querySelector('.form h2 small')?.textContent === 'In the rundown before this';

/** The form repeats the number of its row, which need not be the selected one any more. */
function rowOfForm() {
  const number = document.querySelector('.form h2 em')?.textContent;
  const line = [...document.querySelectorAll('.run li')].find(
    (row) => row.querySelector('.no')?.textContent === number,
  );
  return Number(line?.dataset.key);
}

let pressedAt = 0;

function shown() {
  const title = document.querySelector('.name .menu span')?.textContent;
  const rows = [...document.querySelectorAll('.run li')].map(({ dataset }) => Number(dataset.key));
  return { title, rows };
}

const record = (deed) =>
  window.record({ at: Date.now(), from: performance.timeOrigin + pressedAt, ...shown(), ...deed });

function listen(event, heard) {
  window.addEventListener(event, heard, true);
}

for (const press of ['keydown', 'mousedown']) {
  listen(press, ({ timeStamp }) => {
    pressedAt = timeStamp;
  });
}

/** Where a word was begun: it ends there, also when another rundown is opened meanwhile. */
let begun = {};
const begin = () => {
  begun = { ...shown(), row: rowOfForm() };
};
listen('focusin', begin);
listen('input', ({ target }) => {
  const field = target.closest('.fields') && target.labels?.[0]?.textContent;
  if (!field || isGone()) return;
  if (!isLeft()) begin();
  const { row, ...place } = begun;
  if (row) record({ ...place, typed: { row, field, value: target.value } });
});

listen('keydown', ({ key, ctrlKey, target }) => {
  if (key === 'Delete' && !target.matches('input') && selected()) record({ deleted: selected() });
  if (key === 'z' && ctrlKey && !target.matches('input')) record({ takesBack: true });
});

function named({ target }) {
  const form = target.closest('.files form');
  if (form && (target === form || target.textContent === 'Replace'))
    record({ savedAs: form.querySelector('input').value });
}
listen('submit', named);
listen('click', named);
