/** Whoever reads what this process prints may go first; what it then prints is lost, and the programme goes on. */
export function outliveTerminal(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
