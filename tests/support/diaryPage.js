// Runs in a controller's page, and hears of everything before the page does.
const markOfForm = () => document.querySelector('.form h2 small')?.textContent;

/** The form repeats the number of its row, which need not be the selected one any more. */
function rowOfForm() {
  const number = document.querySelector('.form h2 em')?.textContent;
  const line = [...document.querySelectorAll('.run li')].find(
    (row) => row.querySelector('.no')?.textContent === number,
  );
  return Number(line?.dataset.key);
}

/** Where a word was begun: it ends there, also when another rundown is opened meanwhile. */
let begun = {};
const begin = () => {
  begun = { title: document.querySelector('.name .menu span')?.textContent, row: rowOfForm() };
};

const FIELDS = { Name: 'f0', Title: 'f1' };

function listen(event, heard) {
  window.addEventListener(event, heard, true);
}

listen('focusin', begin);
listen('input', ({ target }) => {
  const field = target.closest('.fields') && FIELDS[target.labels?.[0]?.textContent];
  if (!field || markOfForm() === 'No longer in this rundown') return;
  if (markOfForm() !== 'In the rundown before this') begin();
  const isWhole = target.value.endsWith('.');
  if (begun.row && isWhole) window.record({ ...begun, field, word: target.value });
});
