import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { InstrumentSetting, LibraryInstrument, TrackRow } from '@lumivane/core/music';
import { commitEdit } from '../edits/index.ts';
import { currentProject, missingCapability, tellLostSounds } from '../session/index.ts';
import { currentArrangement, type DropTarget, useArrangeView } from '../state/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { callLibrary } from './port.ts';

export type TrackSource = Pick<TrackRow, 'kind' | 'instrument' | 'vocalBackend' | 'vocal'>;

const ENGINES = { sfz: 'sfz', sf2: 'sf2', drums: 'one_shot' } as const;

/** A file below a folder of the user's own, which may itself be that one file. */
function placeIn(folder: string, path: string): string {
  const isTheFile = /\.(sfz|sf[23])$/i.test(path) && folder.split(/[/\\]/).pop() === path;
  if (path === '.' || isTheFile) return folder;
  return `${folder}${folder.includes('\\') ? '\\' : '/'}${path}`;
}

/** What a track is told to play. A folder of the user's own is named by its place, everything else by its pack. */
export function trackSourceOf(
  instrument: LibraryInstrument,
  path = instrument.path,
  folder?: string | null,
): TrackSource | null {
  const { type, pack, name, gmProgram, bank } = instrument;
  const numbers = { ...(gmProgram !== null && { program: gmProgram }), ...(bank !== undefined && { bank }) };
  if (!path) {
    const isBuiltIn = type === 'sf2' && gmProgram !== null;
    return isBuiltIn ? { kind: 'instrument', instrument: { engine: 'synth', preset: name, ...numbers } } : null;
  }
  const asset = folder ? { path: placeIn(folder, path) } : { packId: pack, path };
  if (type === 'utau' || type === 'diffsinger')
    return { kind: 'vocal', vocalBackend: type, vocal: { voicebank: asset } };
  const engine = ENGINES[type];
  const setting: InstrumentSetting = { engine, asset, ...(type === 'sf2' && { preset: name, ...numbers }) };
  return { kind: 'instrument', instrument: setting };
}

const sourceOf = (instrument: LibraryInstrument) => {
  const pack = useInstrumentBrowser.getState().packs[instrument.pack];
  return trackSourceOf(instrument, instrument.path, pack?.userSupplied ? pack.path : null);
};

const suits = (source: TrackSource, track: TrackRow | undefined): boolean => track?.kind === source.kind;

/** Why a track can't play it now; null when it can. */
export function unusable({ installed, type }: LibraryInstrument): string | null {
  if (!installed) return tx('还没有安装');
  return type === 'utau' || type === 'diffsinger' ? missingCapability('singing') : null;
}

/** Where a dragged instrument would land: on a track that suits it, or on a new one. */
export function landingOf(instrument: LibraryInstrument, target: DropTarget | null): DropTarget | null {
  if (target?.kind !== 'track') return target;
  const source = sourceOf(instrument);
  return source && suits(source, currentProject()?.mirror.getRow('tracks', target.trackId)) ? target : null;
}

/** Lets a track play an instrument; `auto` takes the selected one when it suits, else a new one. */
export async function assignInstrument(instrument: LibraryInstrument, target: DropTarget | 'auto'): Promise<boolean> {
  const project = currentProject();
  const source = sourceOf(instrument);
  if (!project || !source || unusable(instrument) !== null) return false;
  const { selTrack } = useArrangeView.getState();
  const chosen = target === 'auto' ? selTrack : target.kind === 'track' ? target.trackId : null;
  const row = chosen ? project.mirror.getRow('tracks', chosen) : undefined;
  const trackId = suits(source, row) ? row?.id : undefined;
  if (target !== 'auto' && target.kind === 'track' && !trackId) return false;

  const { kind: _, ...setting } = source;
  if (trackId) {
    if (!(await commitEdit([{ cmd: 'updateTrack', trackId, ...setting }], tx('换音源')))) return false;
  } else {
    const id = newId();
    const { name, family } = instrument;
    const track = { id, name, role: family, ...source };
    if (!(await commitEdit([{ cmd: 'addTrack', track }], tx('新建轨道')))) return false;
    useArrangeView.setState({ selTrack: id, selClips: new Set() });
    currentArrangement()?.reveal(id);
  }
  void callLibrary('touch', { pack: instrument.pack, entry: instrument.entry });
  // Its own file may be there without the samples.
  if (instrument.path) tellLostSounds(project, row?.name ?? instrument.name).catch(console.warn);
  return true;
}
