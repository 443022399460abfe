/*
 * Runs the search for onsets while the view is switched on. Changes to the audio clips or the
 * switch go through schedule, which starts detect after a delay; detect asks the project, stores
 * the answer in transient-marks and redraws. A generation counter lets only the latest search
 * store its result. The function that watchTransients returns must be called to end the
 * subscriptions and the timer.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { musicFrames } from '../../canvas/index.ts';
import { capability, reportMusicError, useMusicSession } from '../../session/index.ts';
import { dropChangedHits, type Hit, setTransientHits } from './transient-marks.ts';

/** Whether the onsets of recordings show, and whether they are being looked for. */
export const useTransientView = create<{ on: boolean; busy: boolean }>()(() => ({ on: false, busy: false }));

const AFTER_CHANGE_MS = 1500;
const WHILE_BUSY_MS = 2000;
const redraw = () => musicFrames.invalidateGroup('arrange');

/** Everything that an onset's place depends on. */
const signaturesOf = ({ mirror }: ProjectClient): Map<string, string> =>
  new Map(
    mirror.list('audioClips').map(({ id, startTick, offsetSamples, lengthSamples, source, loopMode }) => {
      // A change to any other field of the row leaves this string equal, so the onsets stay.
      const signature = JSON.stringify([startTick, offsetSamples, lengthSamples, source.path, loopMode]);
      return [id, signature];
    }),
  );

const pageIsBusy = () => useMusicSession.getState().playPending !== 0;

/** Keeps the shown onsets in step with a song's recordings. Gives the function that ends it. */
export function watchTransients(project: ProjectClient): () => void {
  let generation = 0;
  let told = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const detect = async () => {
    const mine = ++generation;
    // Taken before the request, so the hits are stored with the state they were asked for.
    const signatures = signaturesOf(project);
    const offered = capability('transients');
    if (!useTransientView.getState().on || signatures.size === 0 || !offered) {
      setTransientHits([]);
      // Switching off here sets off the subscription below and one more run, which finds the
      // switch already off and ends there.
      useTransientView.setState(offered ? { busy: false } : { on: false, busy: false });
      redraw();
      return;
    }
    useTransientView.setState({ busy: true });
    const found = await project.audioTransients().catch((error) => {
      // At most one failure is reported per watch, however often the search is repeated.
      if (!told && mine === generation) reportMusicError(error);
      told = true;
      return null;
    });
    if (mine !== generation) return;
    const hits = found?.tracks.flatMap((track): Hit[] => track.hits) ?? [];
    const skipped = new Map(found?.skipped.map(({ trackId, reason }) => [trackId, reason]));
    setTransientHits(hits, signatures, skipped);
    // Clips may have been edited during the wait; their onsets no longer fit and go at once.
    dropChangedHits(signaturesOf(project));
    useTransientView.setState({ busy: false });
    redraw();
  };
  const schedule = (after: number) => {
    // Each new change restarts the wait, so a burst of edits leads to one search.
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (pageIsBusy()) schedule(WHILE_BUSY_MS);
      else void detect();
    }, after);
  };

  const ends = [
    project.mirror.subscribeTable('audioClips', () => {
      if (!useTransientView.getState().on) return;
      if (dropChangedHits(signaturesOf(project))) redraw();
      schedule(AFTER_CHANGE_MS);
    }),
    useTransientView.subscribe((now, before) => {
      if (now.on !== before.on) schedule(0);
    }),
  ];
  return () => {
    clearTimeout(timer);
    for (const end of ends) end();
    // Makes a search still under way outdated, so its late answer is not stored after the end.
    generation++;
    setTransientHits([]);
    useTransientView.setState({ on: false, busy: false });
  };
}
