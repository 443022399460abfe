import { useSession } from '../../agents/chat/index.ts';
import type { MessageSlotProps } from '../../agents/thread/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { ExportPathLine } from '../dialogs/index.ts';

/** A file in the song's folder for finished sound. */
const EXPORTED = /`(exports\/[^`\n]+\.\w{2,5})`/g;

/** Below an answer about a song: the way to the finished files that it names. They lie where nobody looks by himself. */
export function ExportedFiles({ sessionKey, message }: MessageSlotProps) {
  const song = useSession(sessionKey, (session) => session.music);
  const canReveal = useAppStore((app) => app.platform?.music?.deliver !== undefined);
  if (!song || !canReveal || !message.text) return null;
  const folder = song.replace(/[^/\\]+$/, '');
  const between = folder.at(-1) ?? '/';
  const files = new Set(Array.from(message.text.matchAll(EXPORTED), ([, name]) => name.replaceAll('/', between)));
  return [...files].map((name) => <ExportPathLine key={name} path={`${folder}${name}`} />);
}
