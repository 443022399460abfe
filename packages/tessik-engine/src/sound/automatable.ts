/*
 * Builds the list of parameters that automation can address for one strip: fader, pan and mute
 * first, then the same three for each send, then whatever the inserts offer, and controllers where
 * the track is an instrument. Each entry joins a `target`, which says where a value goes, to a
 * label and a range. The list is made anew from the song's tables on each call, so it follows the
 * sends and inserts of that moment.
 */
import { type AutomatableParam, PROJECT_ROW, REFUSALS } from '@lumivane/core/music';
import { refusal, type Song } from '../engine/index.ts';
import { parametersOf } from './effects/index.ts';
import { CONTROLLERS } from './instruments/index.ts';

/**
 * Shared by the fader and the send levels, so both have the same range.
 */
const LEVEL = { min: -144, max: 12, default: 0, unit: 'dB' };
const PAN = { min: -1, max: 1, default: 0, unit: '' };
const SWITCH = { min: 0, max: 1, default: 0, unit: '' };

/** Everything of a strip, and of its track, that a lane can move. */
export function automatable({ tables }: Song, stripId: string): AutomatableParam[] {
  const strip = tables.strips[stripId];
  if (!strip) throw refusal(REFUSALS.notFound, '这个通道已经不在了', 'This strip no longer exists');
  const { sampleRate } = tables.project[PROJECT_ROW].metadata;
  // A send whose bus has no strip still gets a label: the id of the bus.
  const nameOf = (bus: string) => tables.strips[bus]?.name ?? bus;
  return [
    { target: { kind: 'strip', stripId, param: 'fader_db' }, name: { zh: '音量', en: 'Volume' }, ...LEVEL },
    { target: { kind: 'strip', stripId, param: 'pan' }, name: { zh: '声像', en: 'Pan' }, ...PAN },
    { target: { kind: 'strip', stripId, param: 'mute' }, name: { zh: '静音', en: 'Mute' }, ...SWITCH },
    ...(strip.sends ?? []).flatMap(({ bus }): AutomatableParam[] => {
      const name = nameOf(bus);
      return [
        { target: { kind: 'send', stripId, bus }, name: { zh: `发送电平 ${name}`, en: `Send ${name}` }, ...LEVEL },
        { target: { kind: 'sendPan', stripId, bus }, name: { zh: `发送声像 ${name}`, en: `Send pan ${name}` }, ...PAN },
        {
          target: { kind: 'sendMute', stripId, bus },
          name: { zh: `发送静音 ${name}`, en: `Send mute ${name}` },
          ...SWITCH,
        },
      ];
    }),
    ...(strip.inserts ?? []).flatMap(({ id, node }) =>
      parametersOf(node, sampleRate).map(({ param, ...rest }) => ({
        target: { kind: 'insert' as const, stripId, insertId: id, param },
        ...rest,
      })),
    ),
    ...(tables.tracks[stripId]?.kind === 'instrument' ? controllers(stripId) : []),
  ];
}

/**
 * The strip's id arrives here as the track's, since both tables use the same key.
 */
const controllers = (trackId: string): AutomatableParam[] =>
  Object.entries(CONTROLLERS).map(([controller, { name, min, max, default: standard }]) => ({
    target: { kind: 'controller', trackId, controller },
    name,
    min,
    max,
    default: standard,
    unit: '',
  }));
