import type { Subfolders } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { agent } from './git-status.ts';

export interface TypedFolder {
  /** The typed text up to its last separator, and the name begun after it. */
  parent: string;
  begun: string;
  /** All folders of the parent. */
  names: string[];
  /** The parent's folders that go on from what was begun. */
  completions: string[];
  /** The absolute path that the text stands for; none until that is known, or when it is no path. */
  path?: string;
  exists: boolean;
}

const MAX_COMPLETIONS = 200;

export const separatorOf = (path: string): string => (/^(?:[a-z]:|\\\\)/i.test(path) ? '\\' : '/');
export const inFolder = (folder: string, name: string): string =>
  `${folder.replace(/[\\/]$/, '')}${separatorOf(folder)}${name}`;

/** Follows a path as it is typed. One without a folder lies in `base`. */
export function useTypedFolder(typed: string, base?: string): TypedFolder {
  const [, parent = '', begun = ''] = /^(.*[\\/])?(.*)$/s.exec(typed.trim()) ?? [];
  const isRooted = /^(?:[~\\/]|[a-z]:)/i.test(parent);
  const asked = isRooted ? parent : base && inFolder(base, parent);
  const [answer, setAnswer] = useState<Subfolders & { asked: string }>();
  useEffect(() => {
    if (!asked) return;
    let wanted = true;
    agent()
      .subfolders(asked)
      .then((found) => wanted && setAnswer({ ...found, asked }))
      .catch(() => {});
    return () => {
      wanted = false;
    };
  }, [asked]);
  const known = answer?.asked === asked ? answer : undefined;
  const fits = (name: string) => name.toLowerCase().startsWith(begun.toLowerCase()) && (begun || name[0] !== '.');
  return {
    parent,
    begun,
    names: known?.names ?? [],
    completions: known?.names?.filter(fits).slice(0, MAX_COMPLETIONS) ?? [],
    path: known && (begun ? inFolder(known.path, begun) : known.path),
    exists: begun ? !!known?.names?.includes(begun) : !!known?.names,
  };
}
