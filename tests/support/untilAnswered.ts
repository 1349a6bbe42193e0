/** Calls a controller from outside until one is ready. A busy one may also need so long that it isn't waited for. */
export async function untilAnswered(call: () => Promise<Response>): Promise<Response> {
  const answer = await call();
  return answer.status === 503 ? untilAnswered(call) : answer;
}
