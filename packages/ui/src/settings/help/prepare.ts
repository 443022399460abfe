import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';

/** Puts the keys in force where a help text names a shortcut, such as `{{search}}`. The standard keys may follow the name, for readers outside the interface. */
export const prepareHelp = (text: string): string =>
  text.replace(/\{\{([\w.]+)(?: [^}]+)?\}\}/g, (_, id: string) => `\`\` ${formatShortcut(bindingOf(id)) || '–'} \`\``);
