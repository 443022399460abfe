export { paramHandle, sendHandle, sendPanHandle, stripHandle } from './adjustables.ts';
export { Fader, SendLevel } from './Fader.tsx';
export { Knob } from './Knob.tsx';
export { LevelField } from './LevelField.tsx';
export { formatDb, keyStep } from './levels.ts';
export { useMomentarySolo } from './momentary-solo.ts';
export { useDragValue } from './use-drag-value.ts';
export { registerValueGesture, type ValueHandle } from './value-handle.ts';
