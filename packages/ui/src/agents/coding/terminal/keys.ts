import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { type PaneTab, paneOf } from '../../pane-tabs/index.ts';

/** From the second terminal beside a conversation on, its key ends in a number. */
const numberOf = ({ arg = '' }: Pick<PaneTab, 'arg'>): number => Number(/#(\d{1,3})$/.exec(arg)?.[1] ?? 1);

/** A key that no shell has had. */
export function newTerminalKey(chatKey: string): string {
  const taken = paneOf(chatKey)
    .tabs.filter(({ kind }) => kind === 'terminal')
    .map(numberOf);
  let number = 1;
  while (taken.includes(number)) number++;
  return [chatKey, newId(), ...(number > 1 ? [number] : [])].join('#');
}

/** Its title is the project folder that its shell was started in, which the conversation may have left since. */
export function terminalLabel(tab: Pick<PaneTab, 'arg' | 'title'>, project = ''): string {
  const name = folderName(tab.title ?? project) || tx('终端');
  return numberOf(tab) > 1 ? `${name} ${numberOf(tab)}` : name;
}
