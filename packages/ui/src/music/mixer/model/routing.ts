import { type Command, type Folder, MASTER, type StripRow } from '@lumivane/core/music';
import type { StripInfo } from './strip-list.ts';

/** Where a strip can send to or lead. */
export const busesOf = (strips: readonly StripInfo[]): StripInfo[] =>
  strips.filter(({ style }) => style === 'aux' || style === 'folder');

/** The buses to which a strip's sound goes. */
export const targetsOf = ({ output, sends = [] }: StripRow) => [
  ...(typeof output === 'object' ? [output.bus] : []),
  ...sends.map(({ bus }) => bus),
];

/** Whether sound that leaves `from` for `to` would come back to it. */
export function closesLoop(stripOf: (id: string) => StripRow | undefined, from: string, to: string): boolean {
  const seen = new Set<string>();
  const waiting = [to];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (id === from) return true;
    if (id === MASTER || seen.has(id)) continue;
    seen.add(id);
    const strip = stripOf(id);
    if (strip) waiting.push(...targetsOf(strip));
  }
  return false;
}

/** Puts a track into a folder, or out of every one. */
export function folderCommands(
  folders: Readonly<Record<string, Folder>>,
  trackId: string,
  target: string | null,
): Command[] {
  const setMembers = (id: string, members: string[]): Command => ({
    cmd: 'mixer',
    op: { op: 'setFolder', id, members },
  });
  const leave = Object.values(folders)
    .filter(({ id, members }) => id !== target && members.includes(trackId))
    .map(({ id, members }) =>
      setMembers(
        id,
        members.filter((member) => member !== trackId),
      ),
    );
  const goal = target === null ? undefined : folders[target];
  if (!goal || goal.members.includes(trackId)) return leave;
  return [...leave, setMembers(goal.id, [...goal.members, trackId])];
}
