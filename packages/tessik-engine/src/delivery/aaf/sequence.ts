import { DISSOLVE, LEVEL, LINEAR, SOUND } from './dictionary.ts';
import { type AafObject, object } from './objects.ts';

/** A stretch of a track, in frames. */
export interface Span {
  start: number;
  length: number;
}

/**
 * How far each clip reaches into the one before it. Undefined when that can't be told as crossfades: each needs a clip of
 * its own on both sides.
 */
export function overlapsOf(spans: readonly Span[]): number[] | undefined {
  const overlaps = spans.map(({ start }, index) => {
    const before = spans[index - 1];
    return before ? Math.max(0, before.start + before.length - start) : 0;
  });
  const fits = spans.every(({ length }, index) => overlaps[index] + (overlaps[index + 1] ?? 0) < length);
  return fits ? overlaps : undefined;
}

const fadePoint = (value: 0 | 1) => object('ControlPoint', { Value: [value, 1], Time: [value, 1] });

function crossfade(length: number): AafObject {
  const level = object('VaryingValue', {
    Interpolation: LINEAR,
    PointList: [fadePoint(0), fadePoint(1)],
    Definition: LEVEL,
  });
  const operation = object('OperationGroup', {
    Operation: DISSOLVE,
    Parameters: [level],
    DataDefinition: SOUND,
    Length: length,
  });
  return object('Transition', {
    OperationGroup: operation,
    CutPoint: length >> 1,
    DataDefinition: SOUND,
    Length: length,
  });
}

/** Clips in their order, with silence between them and up to the end. */
export function sequenceOf<Clip extends Span>(
  clips: readonly Clip[],
  length: number,
  segmentOf: (clip: Clip) => AafObject,
): AafObject {
  const components: AafObject[] = [];
  const overlaps = overlapsOf(clips) ?? [];
  let at = 0;
  const silenceUntil = (end: number) => {
    if (end > at) components.push(object('Filler', { DataDefinition: SOUND, Length: end - at }));
  };
  for (const [index, clip] of clips.entries()) {
    silenceUntil(clip.start);
    if (overlaps[index]) components.push(crossfade(overlaps[index]));
    components.push(segmentOf(clip));
    at = clip.start + clip.length;
  }
  silenceUntil(length);
  return object('Sequence', { Components: components, DataDefinition: SOUND, Length: length });
}
