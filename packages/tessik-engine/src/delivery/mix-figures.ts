import { MASTER, PROJECT_ROW, type Tables } from '@lumivane/core/music';
import { type Loudness, tiltOf } from '../signal/index.ts';
import type { Output } from '../sound/index.ts';
import { type Masking, maskingAmong } from './masking.ts';
import type { Rendered } from './rendering.ts';
import { dryAndWet, reverbReturns } from './rooms.ts';

interface TrackFigures {
  loudness: Loudness;
  /** With what it sends to other strips, in LU against the mix; so are all that follow. */
  relLu: number | undefined;
  /** Without its rooms and echoes; only measured for the voice. */
  dryLu?: number | undefined;
}

/** What a mix is like, part against whole. */
export interface MixFigures {
  mix: Loudness;
  tiltDbPerOct: number | undefined;
  lowCorrelation: number | undefined;
  vocal?: string;
  tracks: Map<string, TrackFigures>;
  reverbs: Map<string, number | undefined>;
  reverbRelLu: number | undefined;
  masking: Masking[];
}

/** What several sounds come to that have little in common, in LUFS. */
const together = (loudness: number[]): number =>
  10 * Math.log10(loudness.reduce((sum, value) => sum + 10 ** (value / 10), 0));

/** What has to be rendered to know a mix, and what is read from that. The first output is the mix itself. */
export function mixProbe({ project, tracks, strips }: Tables) {
  const sounding = project[PROJECT_ROW].trackOrder.filter((id) => strips[id]);
  const returns = reverbReturns({ strips });
  const vocal = sounding.find((id) => tracks[id].kind === 'vocal' || tracks[id].role === 'vocal');
  const outputs: Omit<Output, 'file'>[] = [
    { strip: MASTER, tap: 'post', measure: true, spectrum: true },
    // What the master does to the whole changes no part's share in it.
    { strip: MASTER, tap: 'input', measure: true },
    ...returns.map((strip) => ({ strip, tap: 'post' as const, measure: true })),
    ...sounding.map((strip) => ({ strip, tap: 'post' as const, measure: true, spectrum: true })),
  ];

  async function read(rendered: Rendered): Promise<MixFigures> {
    const [mix, whole, ...parts] = rendered.loudness as Loudness[];
    const [spectrum] = rendered.spectra;
    const spectra = rendered.spectra.slice(-sounding.length);
    const against = (lufs: number): number | undefined => {
      const lu = lufs - whole.integrated;
      return Number.isFinite(lu) ? lu : undefined;
    };
    const reverbs = parts.slice(0, returns.length).map(({ integrated }) => integrated);
    const heard = new Map(
      sounding.map((id, index): [string, TrackFigures] => {
        const loudness = parts[returns.length + index];
        return [id, { loudness, relLu: against(loudness.integrated) }];
      }),
    );
    const voice = vocal === undefined ? undefined : heard.get(vocal);
    if (vocal !== undefined && voice) {
      const { integrated } = voice.loudness;
      const { dry = integrated, wet = integrated } = await dryAndWet({ strips }, vocal, rendered);
      heard.set(vocal, { ...voice, relLu: against(wet), dryLu: against(dry) });
    }
    return {
      mix,
      tiltDbPerOct: spectrum && tiltOf(spectrum),
      lowCorrelation: spectrum?.lowCorrelation,
      ...(vocal !== undefined && { vocal }),
      tracks: heard,
      reverbs: new Map(returns.map((id, index) => [id, against(reverbs[index])])),
      reverbRelLu: against(together(reverbs)),
      masking: await maskingAmong(sounding.map((id, index) => ({ id, spectrum: spectra[index]! }))),
    };
  }

  return { outputs, read };
}
