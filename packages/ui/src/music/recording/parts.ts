/*
 * Hooks recording into the rest of the music view when it is imported. It registers its components
 * with the places for transport, lanes, ruler, heads, roll and overlays, adds its entries to the
 * project menu, and puts the arming functions into the recording store. At the end it attaches
 * recording to the open project and follows each change of project.
 */
import './recording.css';
import { tx } from '@lumivane/core/i18n';
import {
  headParts,
  laneBands,
  lanesLayers,
  overlays,
  projectMenu,
  rollTools,
  rulerLayers,
  transportParts,
} from '../places/index.ts';
import { canEditProject, finishBeforeClosing, lockSeeking, useMusicSession } from '../session/index.ts';
import { TAKE_LANE, useRecording } from '../state/index.ts';
import { cycleMonitor, setTrackArmed } from './arming.ts';
import { captureLastPlayed } from './capture-last.ts';
import { ArmMenu, useArmMenu } from './controls/ArmMenu.tsx';
import { InputLight, startInputLights } from './controls/InputLight.tsx';
import { RecordControls } from './controls/RecordControls.tsx';
import { PunchStrip } from './overlay/PunchStrip.tsx';
import { RecordingOverlay } from './overlay/RecordingOverlay.tsx';
import { PerformanceQuantize } from './quantize/PerformanceQuantize.tsx';
import { attachRecording, finishRecording, seekingLocked, toggleRecord } from './recorder.ts';
import { CalibrationDialog } from './settings/CalibrationDialog.tsx';
import { RecordSettings } from './settings/RecordSettings.tsx';
import { TakeHead, TakeLane } from './takes/TakeLane.tsx';
import { TakesButton } from './takes/TakesButton.tsx';

transportParts.add({ id: 'record', order: 10, component: RecordControls });
lanesLayers.add({ id: 'recording', component: RecordingOverlay });
rulerLayers.add({ id: 'punch', component: PunchStrip });
// Takes every lane whose id begins with the `TAKE_LANE` prefix.
laneBands.add({ id: 'takes', order: -1, has: (lane) => lane.startsWith(TAKE_LANE), band: TakeLane, head: TakeHead });
headParts.add({ id: 'takes', order: -2, component: TakesButton });
headParts.add({ id: 'input', order: -1, component: InputLight });
rollTools.add({ id: 'performance', component: PerformanceQuantize });
overlays.add({ id: 'arm-menu', component: ArmMenu });
overlays.add({ id: 'record-settings', component: RecordSettings });
overlays.add({ id: 'calibration', component: CalibrationDialog });
projectMenu.add({
  id: 'recording',
  order: 30,
  items(project) {
    // Read at each call, so the labels and disabled states fit the moment the items are asked for.
    const { supported, phase } = useRecording.getState();
    if (!supported) return [];
    const disabled = project.status !== 'ready' || !canEditProject();
    // `finishing` doesn't count as running, so the label is back to starting while the take is
    // still being saved.
    const runs = phase === 'count_in' || phase === 'recording';
    return [
      { separator: true },
      { id: 'record', label: runs ? tx('停止录音') : tx('录音'), disabled, run: () => void toggleRecord() },
      { id: 'capture', label: tx('回溯录音'), disabled, run: () => void captureLastPlayed() },
      {
        id: 'rec-settings',
        label: tx('录音设置'),
        disabled: project.status !== 'ready',
        // A menu entry has no button to open beside, so the dialog gets a fixed place. It needs a
        // ready project but not the right to edit.
        run: () => useRecording.setState({ settingsOpen: { x: 8, y: 80 } }),
      },
    ];
  },
});

useRecording.setState({
  arming: {
    // Reached through the store, these can be called by track heads that don't import this folder.
    arm: (trackId, on, ungrouped) => void setTrackArmed(trackId, on, { ungrouped }),
    cycleMonitor: (track) => void cycleMonitor(track),
    openMenu: (trackId, x, y) => useArmMenu.setState({ menu: { trackId, x, y } }),
  },
});
lockSeeking(seekingLocked);
finishBeforeClosing(finishRecording);
startInputLights();

let detach = () => {};
const follow = ({ project }: ReturnType<typeof useMusicSession.getState>) => {
  // The old project is let go before the new one is attached, so the two are never attached
  // together. With no project open, `detach` does nothing.
  detach();
  detach = project ? attachRecording(project) : () => {};
};
// Subscribing reports later changes only, so a project that is already open has to be attached
// here.
follow(useMusicSession.getState());
useMusicSession.subscribe((now, before) => {
  // The session store changes for other reasons too; attaching again for those would break off the
  // current attachment.
  if (now.project !== before.project) follow(now);
});
