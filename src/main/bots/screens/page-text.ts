import { isPrivateHost } from '@lumivane/ai/guard';

const MOST_NOTES = 8;

/** One line of what a page has chosen to say, without marks that could pass for ours. */
export function clean(value: unknown, limit = 200): string {
  const text = String(value ?? '')
    .replaceAll('⟦', '[')
    .replaceAll('⟧', ']')
    .replace(/[\u0000-\u001f\u007f\u200b-\u200f\u202a-\u202e\u2066-\u2069\s]+/g, ' ')
    .trim();
  return text.length > limit ? `${text.slice(0, limit).toWellFormed()}…` : text;
}

export const isWebAddress = (url: string): boolean => /^https?:\/\//i.test(url);

/** Leads to this computer, its network or its files, or nowhere. Names are not looked up. */
export function isLocalAddress(url: string): boolean {
  const address = URL.parse(url);
  if (!address || address.protocol === 'file:') return true;
  return /^(?:https?|wss?):$/.test(address.protocol) && isPrivateHost(address.hostname.replace(/^\[|\]$/g, ''));
}

/** What a page may open in a window: a web address, or an empty page that it fills in itself. */
export const mayPopUp = (url: string): boolean =>
  url === '' || url === 'about:blank' || (isWebAddress(url) && !isLocalAddress(url));

/** What has happened on the screen by itself; the bot hears of it with its next result. */
export function createNotes() {
  const notes: string[] = [];
  return {
    add(text: string): void {
      notes.push(text);
      if (notes.length > MOST_NOTES) notes.shift();
    },
    before(result: string): string {
      const lines = notes.splice(0).map((note) => `· ${note}`);
      return lines.length > 0 ? [...lines, '', result].join('\n') : result;
    },
  };
}
