import { PROJECT_ROW, packTables, type Tables } from '@lumivane/core/music';
import { EngineClient, ProjectClient } from '@lumivane/tessik-client/client';
import { setRowOrder, useArrangeView } from '../../state/index.ts';
import { ArrangeController } from './controller.ts';
import type { ArrangeElements } from './viewport.ts';

const TRACKS = 8;
const CLIPS = 12;

/** A song of a few tracks, without a note. */
function sample(): Tables {
  const tracks = Array.from({ length: TRACKS }, (_, track) => `t${track}`);
  const byId = <Row extends { id: string }>(rows: Row[]) => Object.fromEntries(rows.map((row) => [row.id, row]));
  return {
    project: {
      [PROJECT_ROW]: {
        metadata: { title: '', ppq: 960, sampleRate: 48_000 },
        timelineMap: {
          totalBars: CLIPS,
          meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }],
          tempoAutomation: [{ position: { bar: 1 }, bpm: 120 }],
        },
        trackOrder: tracks,
      },
    },
    tracks: byId(tracks.map((id) => ({ id, name: id, kind: 'instrument' }))),
    strips: byId(tracks.map((id) => ({ id, kind: 'track', faderDb: 0 }))),
    clips: byId(
      tracks.flatMap((trackId) =>
        Array.from({ length: CLIPS }, (_, clip) => ({
          id: `${trackId}/${clip}`,
          trackId,
          startBar: clip + 1,
          endBar: clip + 1,
        })),
      ),
    ),
  } as unknown as Tables;
}

let isRehearsed = false;

/**
 * Draws a small song where nobody sees it, once. What runs for the first time takes several times as long, and would hold
 * up the user's own song. The canvas keeps the picture until it is sized anew.
 */
export function rehearseOpening(elements: ArrangeElements): void {
  if (isRehearsed) return;
  isRehearsed = true;
  // A song may have come a moment ago, with the view in which it was left.
  const view = useArrangeView.getState();
  const song = { project: '', path: '', version: 1, canUndo: false, canRedo: false };
  const project = new ProjectClient(new EngineClient(), song, song);
  project._takeOutline({ ...song, packed: packTables(sample()) });
  const controller = new ArrangeController(project, elements);
  controller.measure();
  controller.showAll();
  controller.painters.content.paint();
  controller.dispose();
  useArrangeView.setState(view);
  setRowOrder([], []);
  delete elements.lanes.dataset.painted;
}
