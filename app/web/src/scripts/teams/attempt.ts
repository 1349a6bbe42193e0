import { refusalIn } from '../refusalIn.ts';

/** Asks the server for a change. Gives its answer, or says why there is no change. */
export async function attempt<Answer>(what: string, ask: () => Promise<Answer>): Promise<Answer | undefined> {
  let refusal: string | undefined;
  try {
    const answer = await ask();
    if (answer) return answer;
  } catch (error) {
    refusal = refusalIn(error, 'Unknown error');
  }
  alert(refusal ? `Failed to ${what}: ${refusal}` : `Failed to ${what}. Please try again.`);
}
