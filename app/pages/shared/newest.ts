/** For what is read again and again: an answer that was overtaken by the one to a later question is old, and is left out. */
export function newest<Answer>(take: (answer: Answer) => void): (ask: () => Promise<Answer>) => Promise<void> {
  let asked = 0;
  let taken = 0;
  return async (ask) => {
    asked += 1;
    const question = asked;
    const answer = await ask();
    if (question < taken) return;
    taken = question;
    take(answer);
  };
}
