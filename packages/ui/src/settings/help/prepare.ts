import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';

/** Puts the keys in force where a help text names a shortcut, such as `{{search}}`. */
export const prepareHelp = (text: string): string =>
  text.replace(/\{\{([\w.]+)\}\}/g, (_, id: string) => `\`\` ${formatShortcut(bindingOf(id)) || '–'} \`\``);
