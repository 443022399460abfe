import { bindingOf } from './bindings.ts';
import { formatShortcut } from './format.ts';

/**
 * Puts the binding in force into a text that names the usual keys, such as `撤销（⌘Z）`. Without a binding the brackets
 * go.
 */
export function withKeys(text: string, id: string): string {
  const keys = formatShortcut(bindingOf(id));
  const named = keys ? text : text.replace(/\s*[（(][⌃⌥⇧⌘]+\S[）)]/, '');
  return named.replace(/[⌃⌥⇧⌘]+\S/, () => keys);
}
