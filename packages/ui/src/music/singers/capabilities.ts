/*
 * Finds out what the singer of a vocal track can do, and remembers it by mirror and track. The
 * project's view is asked first, then the listing of the voicebank's folder, and both answers pass
 * through `readCapabilities`. A remembered answer counts only while the track's backend and
 * `vocal` are unchanged, which lets views read it without waiting. What nobody has ruled out
 * counts as possible.
 */
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { useRow } from '../mirror/index.ts';
import { fieldsOf } from '../session/index.ts';

/** What the singer of a track can do. */
export interface VocalCapabilities {
  /** Expression parameters; one that is missing counts as possible. */
  params: Record<string, boolean>;
  /** Ways of singing, when the singer tells them. */
  modes?: string[];
  /**
   * Present only when `f0Curve` came as a boolean; the other fields alone don't make a `rap`
   * entry.
   */
  rap?: { f0Curve: boolean; minMidi?: number; maxMidi?: number; note?: string };
  /** Why something can't be sung. */
  note?: string;
}

type Asker = Pick<ProjectClient, 'mirror' | 'view' | 'listAssets'>;

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);

/**
 * Needs a `params` record, though an empty one will do: { modes: ['rap'] } alone counts as no
 * answer, so the caller goes on to its next source.
 */
function readCapabilities(given: unknown): VocalCapabilities | undefined {
  const fields = fieldsOf(given);
  const params = fieldsOf(fields?.params);
  if (!fields || !params) return undefined;
  const rap = fieldsOf(fields.rap);
  const f0Curve = rap?.f0Curve;
  // Only a literal false rules a parameter out; { tension: false, breath: 0 } gives false for
  // tension and true for breath.
  return {
    params: Object.fromEntries(Object.entries(params).map(([param, can]) => [param, can !== false])),
    ...(Array.isArray(fields.modes) && { modes: fields.modes.filter((mode) => typeof mode === 'string') }),
    ...(typeof f0Curve === 'boolean' && {
      rap: { f0Curve, minMidi: numberOf(rap?.minMidi), maxMidi: numberOf(rap?.maxMidi), note: textOf(rap?.note) },
    }),
    ...(textOf(fields.note) && { note: textOf(fields.note) }),
  };
}

const slashes = (path: string) => path.replaceAll('\\', '/');

/** What the list of instruments says of a voicebank. */
export async function capsFromListing(
  project: Pick<ProjectClient, 'listAssets'>,
  voicebank: string,
  backend?: string,
): Promise<VocalCapabilities | undefined> {
  const path = slashes(voicebank);
  // Without a slash `lastIndexOf` gives -1, which `Math.max` turns into 0: '/banks/Mira' gives
  // '/banks', while 'Mira' gives an empty folder and no request.
  const folder = path.slice(0, Math.max(0, path.lastIndexOf('/')));
  if (!folder) return undefined;
  const types = backend ? { types: [backend] } : {};
  const listed = await project.listAssets({ dirs: [folder], builtin: false, ...types }).catch(() => undefined);
  const answer = fieldsOf(listed) ?? {};
  const lists = [...Object.values(answer), ...Object.values(fieldsOf(answer.result) ?? {})].filter(Array.isArray);
  for (const asset of lists.flat().map(fieldsOf)) {
    const paths = [asset?.absolutePath, asset?.path].flatMap((each) => (textOf(each) ? slashes(each as string) : []));
    // Listed paths may be relative: 'Mira' fits '/banks/Mira'. The slash in the test keeps 'ira'
    // from fitting.
    if (!paths.some((each) => path === each || path.endsWith(`/${each}`))) continue;
    const found = readCapabilities(fieldsOf(asset?.capabilities)?.vocal);
    if (found) return found;
  }
  return undefined;
}

interface Known {
  signature: string;
  capabilities: VocalCapabilities | undefined;
}
/**
 * Held weakly, so the answers for a mirror can go when the mirror does.
 */
const known = new WeakMap<object, Map<string, Known>>();

const signatureOf = ({ vocalBackend, vocal }: TrackRow) => JSON.stringify([vocalBackend, vocal]);

function cachedEntry({ mirror }: Pick<Asker, 'mirror'>, trackId: string): Known | undefined {
  const track = mirror.getRow('tracks', trackId);
  const entry = known.get(mirror)?.get(trackId);
  return track?.kind === 'vocal' && entry?.signature === signatureOf(track) ? entry : undefined;
}

/** As they were last found; nothing before the first answer. */
export const knownCapabilities = (project: Pick<Asker, 'mirror'>, trackId: string): VocalCapabilities | undefined =>
  cachedEntry(project, trackId)?.capabilities;

/** Asks what the singer of a track can do; nothing when nobody knows. */
export async function vocalCapabilities(project: Asker, trackId: string): Promise<VocalCapabilities | undefined> {
  const { mirror } = project;
  const track = mirror.getRow('tracks', trackId);
  if (track?.kind !== 'vocal') return undefined;
  const cached = cachedEntry(project, trackId);
  // Tests the entry, not its capabilities, since an entry may hold undefined as its answer.
  if (cached) return cached.capabilities;
  const seen = await project.view('L0', { trackIds: [trackId] }).catch(() => undefined);
  const voicebank = track.vocal?.voicebank?.path;
  const capabilities =
    readCapabilities(fieldsOf(fieldsOf(seen?.json?.tracks)?.[trackId])?.capabilities) ??
    (voicebank ? await capsFromListing(project, voicebank, track.vocalBackend) : undefined);
  // Finding nothing for a voicebank may be a passing failure, so it isn't kept and the next call
  // asks again. Without a voicebank there is no folder to try, so even an unknown result is kept.
  if (capabilities || !track.vocal?.voicebank) {
    const entries = known.get(mirror) ?? new Map<string, Known>();
    known.set(mirror, entries.set(trackId, { signature: signatureOf(track), capabilities }));
  }
  return capabilities;
}

/** The same for a view, asked anew when the track gets another singer. */
export function useVocalCapabilities(project: ProjectClient, trackId: string): VocalCapabilities | undefined {
  const track = useRow(project.mirror, 'tracks', trackId);
  const signature = track?.kind === 'vocal' ? signatureOf(track) : '';
  // The value is never read; setting it makes the view render again and pick up the new cache
  // entry.
  const [, setAnswered] = useState('');
  useEffect(() => {
    let isCurrent = true;
    if (signature) void vocalCapabilities(project, trackId).then(() => isCurrent && setAnswered(signature));
    return () => {
      isCurrent = false;
    };
  }, [project, trackId, signature]);
  // The cache compares signatures, so right after a change of singer this gives undefined rather
  // than the earlier singer's answer.
  return knownCapabilities(project, trackId);
}

/** Whether a singer can do it, as far as anybody knows. */
export const canShape = (caps: VocalCapabilities | undefined, param: string): boolean => caps?.params[param] !== false;
/**
 * 'normal' is possible even when `modes` leaves it out: with ['rap'], both 'normal' and 'rap' pass
 * and other modes don't.
 */
export const canSingAs = (caps: VocalCapabilities | undefined, mode: string): boolean =>
  mode === 'normal' || !caps?.modes || caps.modes.includes(mode);
