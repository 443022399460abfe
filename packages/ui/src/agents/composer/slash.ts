import { useEffect, useState } from 'react';
import { chatPlaces, type SlashCommand, type SlashItem } from '../chat-places/index.ts';

const MOST = 30;

/** What follows the slash, while the whole text is one slash word. */
export const slashWord = (text: string): string | undefined => /^\/([^\s/]*)$/.exec(text)?.[1];

/** The command that a text calls, with the text that follows its name. */
export function parseSlash(text: string, commands: SlashCommand[]): { command: SlashCommand; rest: string } | null {
  const [, name, rest = ''] = /^\/(\S+)\s*(.*)$/s.exec(text.trim()) ?? [];
  const command = commands.find((each) => each.name === name?.toLowerCase());
  return command && (command.takesText || rest === '') ? { command, rest } : null;
}

/** The items whose name holds the word, those that begin with it first. */
export function matchSlashItems(items: SlashItem[], word: string): SlashItem[] {
  const at = ({ name }: SlashItem) => name.toLowerCase().indexOf(word.toLowerCase());
  return [...items.filter((item) => at(item) === 0), ...items.filter((item) => at(item) > 0)].slice(0, MOST);
}

/** The suggestions for a composer's text: the commands, then what the registered sources offer. */
export function useSlashItems(
  text: string,
  project: string | undefined,
  key: string,
  commands: SlashCommand[],
  withSources = true,
): SlashItem[] {
  const word = slashWord(text);
  const asking = word !== undefined && withSources;
  const [offered, setOffered] = useState<SlashItem[][]>([]);
  useEffect(() => {
    if (!asking) return;
    let wanted = true;
    for (const [at, source] of chatPlaces.slashSources.entries()) {
      source(key, project).then(
        (items) => wanted && setOffered((lists) => Object.assign([...lists], { [at]: items })),
        // The former suggestions stay.
        () => {},
      );
    }
    return () => {
      wanted = false;
    };
  }, [asking, key, project]);
  if (word === undefined) return [];
  const builtIn = commands.map(({ name, desc }): SlashItem => ({ name, desc: desc(), kind: 'command' }));
  // A command wins over anything else of its name.
  const others = (asking ? offered : [])
    .flatMap((items) => items ?? [])
    .filter(({ name }) => !parseSlash(`/${name}`, commands));
  return matchSlashItems([...builtIn, ...others], word);
}
