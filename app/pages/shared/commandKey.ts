/**
 * What a key is in a command, as browsers read their own: on keyboards of other alphabets the Latin letters and the
 * digits lie below what they write.
 */
export function commandKeyOf({ key, code }: { key: string; code: string }): string {
  const isOther = /^[^\p{ASCII}\p{Script=Latin}\p{P}\p{S}]$/u.test(key);
  return (isOther && /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase()) || key;
}
