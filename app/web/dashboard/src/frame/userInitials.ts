/** What stands in somebody's picture. */
export function userInitials({ name, email }: { name?: string; email?: string }): string {
  const [first, second] = name?.match(/\S+/g) ?? [];
  const letters = first && second ? firstOf(first, 1) + firstOf(second, 1) : firstOf(first || email || 'U', 2);
  return letters.toUpperCase();
}

/** The first characters, none of them cut in half. */
const firstOf = (text: string, count: number) => [...text].slice(0, count).join('');
