const MOST_VALUES = 20;
/** Anything shorter stands in every text. */
const SHORTEST = 3;
const HIDDEN = '•••';

function formsOf(value: string): string[] {
  const encoded = encodeURIComponent(value.toWellFormed());
  const inForm = new URLSearchParams({ v: value }).toString().slice(2);
  const inHtml = value
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
  return [value, value.replace(/\s+/g, ' ').trim(), encoded, encodeURI(value.toWellFormed()), inForm, inHtml];
}

/**
 * What the owner has typed for the bot. A page may show it again, in its title, address or words, and the bot must not
 * read it there. It is kept in memory only.
 */
export function createSecrets() {
  const values: string[] = [];
  let forms: string[] = [];
  return {
    values: (): readonly string[] => values,
    add(value: string): void {
      if (value.length < SHORTEST || values.includes(value)) return;
      values.unshift(value);
      values.length = Math.min(values.length, MOST_VALUES);
      const long = values.flatMap(formsOf).filter((form) => form.length >= SHORTEST);
      forms = [...new Set(long)].sort((one, other) => other.length - one.length);
    },
    hide(text: string): string {
      return forms.reduce((hidden, form) => hidden.replaceAll(form, HIDDEN), text);
    },
  };
}

export type Secrets = ReturnType<typeof createSecrets>;
