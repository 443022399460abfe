/*
 * Plays one preview at a time through a single shared audio element. Each start or stop raises a
 * counter, and work that waited compares its own number with it, so only the latest press may
 * play, report an error or clear the state.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryInstrument } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { useMusicSession } from '../session/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { showLibraryError } from './errors.ts';
import { callLibrary, libraryBridge } from './port.ts';

let turn = 0;
let audio: HTMLAudioElement | null = null;

export function stopAudition(): void {
  turn += 1;
  audio?.pause();
  useInstrumentBrowser.setState({ auditioning: null });
}

/** Plays a short phrase on an instrument; pressed again, it stops. */
export async function toggleAudition({ pack, entry }: Pick<LibraryInstrument, 'pack' | 'entry'>): Promise<void> {
  // Read before stopAudition clears it, or a second press could not be told from a first.
  const { auditioning } = useInstrumentBrowser.getState();
  stopAudition();
  if (auditioning?.pack === pack && auditioning.entry === entry) return;
  const mine = turn;
  useInstrumentBrowser.setState({ auditioning: { pack, entry, state: 'rendering' } });
  const answer = await callLibrary('preview', { pack, entry });
  if (mine !== turn) return;
  const address =
    answer.ok &&
    (await libraryBridge()
      ?.previewUrl(answer.result.path)
      .catch(() => null));
  if (mine !== turn) return;
  // Changing the source can make an older play() reject; its number is then out of date, so it
  // can't stop the new phrase.
  const end = () => {
    if (mine === turn) stopAudition();
  };
  if (!address) {
    end();
    if (answer.ok) useAppStore.getState().showToast(tx('试听失败'));
    else showLibraryError(answer.error);
    return;
  }
  const { status } = useMusicSession.getState();
  audio ??= new Audio();
  audio.muted = status?.nullAudio === true || status?.readOnly === true;
  audio.src = address;
  audio.onended = end;
  audio.onerror = end;
  audio.play().catch(end);
  useInstrumentBrowser.setState({ auditioning: { pack, entry, state: 'playing' } });
}
