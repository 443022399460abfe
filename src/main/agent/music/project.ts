import { createHash } from 'node:crypto';
import { dirname } from 'node:path';
import type { MusicOpen } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { MUSIC_CTX_CAP } from '@lumivane/core/music';
import { configs, isVibe } from '../../guard/index.ts';
import { engineAvailable, musicProjects } from '../../music/index.ts';

export interface MusicProject {
  open: MusicOpen;
  dir: string;
}

/** The song that a conversation is about. A window only names it: the list of projects must know it. */
export function musicOf(sid: string): MusicProject | null {
  const path = isVibe(sid) && configs.get(sid)?.music?.path;
  const projects = musicProjects();
  if (!path || !projects || !engineAvailable() || !projects.known(path)) return null;
  try {
    const open = projects.open(path);
    return { open, dir: dirname(open.path) };
  } catch {
    return null;
  }
}

/** The tokens to which a conversation's window is held. */
export const ctxCapOf = (sid: string): number | undefined =>
  configs.get(sid)?.ctxCap || (musicOf(sid) ? MUSIC_CTX_CAP : undefined);

const turns = new ChatMap<string>();
let turnSeq = 0;

const shortId = (sid: string) => createHash('sha1').update(sid).digest('hex').slice(0, 10);

/** All edits of a song that one message leads to are one step of undo; they know each other by this mark. */
export function newMusicTurn(sid: string): void {
  turns.set(sid, `${shortId(sid)}-${Date.now().toString(36)}${(turnSeq++).toString(36)}`);
}

export const musicTurnOf = (sid: string): string => turns.get(sid) ?? shortId(sid);
export const forgetMusicTurn = (sid: string): void => void turns.delete(sid);
