export { FIXTURE_FORMAT, type Fixture, fromBase64, toBase64 } from './fixture.ts';
export { Recorder } from './recorder.ts';
export { createReplay, type Replay, type ReplayOptions } from './replay.ts';
