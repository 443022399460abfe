// What a phone does for its computer, as both sides send it. Everything that a phone answers is outside input.

/** One thing on a reading of the phone's background screen. */
export interface PhoneEl {
  /** The phone's own index in its reading; in a lane's reading the number of the ref that the model sees. */
  i: number;
  cls?: string;
  text?: string;
  desc?: string;
  /** A further label, such as a field's hint. */
  label?: string;
  id?: string;
  /** In pixels: left, top, right, bottom. */
  b: [left: number, top: number, right: number, bottom: number];
  /** Letters of `ELEMENT_FLAGS`. */
  f?: string;
}

/** One reading of the background screen. */
export interface PhoneSnap {
  /** The package of the app in front. */
  app?: string | null;
  /** The reading's number. */
  gen: number;
  /** When it arrived, by this computer's clock. */
  at?: number;
  elements: PhoneEl[];
  /** The on-screen keyboard is open. */
  ime?: boolean;
  /** Why there is no picture: none can be taken, or none is ready yet. */
  frame?: 'black' | 'stale';
  /** In base 64. */
  jpeg?: string;
  /** After the user has had the app: how often they touched it, where they stopped, and which pages came. */
  inputCount?: number;
  stoppedAt?: string;
  pageChanges?: string[];
}

export interface PhoneApp {
  pkg: string;
  name: string;
}

export const PHONE_STEP_ACTIONS = ['tap', 'long_press', 'type', 'scroll', 'swipe', 'back', 'enter', 'wait'] as const;
export type PhoneStepAction = (typeof PHONE_STEP_ACTIONS)[number];
export type PhoneDirection = 'up' | 'down' | 'left' | 'right';
export type PhonePoint = [x: number, y: number];

/** What a step waits for once it is done. */
export interface PhoneWait {
  expect?: string;
  expect_gone?: string;
  expect_app?: string;
  wait_stable?: true;
  timeout_s?: number;
}

interface StepFields extends PhoneWait {
  action: PhoneStepAction;
  /** A visible text to find. */
  target?: string;
  text?: string;
  direction?: PhoneDirection;
  ms?: number;
}

/** A step as the model writes it: with refs, and points on the scale from 0 to 999. */
export interface PhoneStep extends StepFields {
  ref?: string;
  at?: PhonePoint;
  from?: PhonePoint;
  to?: PhonePoint;
}

/** A step as it goes to the phone: with the phone's own index of the element, and points in pixels. */
export interface PhoneNativeStep extends StepFields {
  i?: number;
  at?: PhonePoint;
  from?: PhonePoint;
  to?: PhonePoint;
}

export interface PhoneStepResult {
  ok: boolean;
  error?: string;
  /** What a `target` could have meant; in pixels. */
  candidates?: { label: string; x: number; y: number }[];
  /** How the target was found: `ocr` in the picture. */
  resolved?: { src?: string; label?: string };
  typed?: boolean;
  /** Whether the typed text was seen on the screen afterwards. */
  typedCheck?: 'match' | 'mismatch';
  unseen?: boolean;
  /** Another app came to the front. */
  switched?: boolean;
  effect?: 'big' | 'small' | 'none';
  /** What older phones say in place of `effect`. */
  changed?: boolean;
  /** `pre`: the condition held before the step. */
  wait?: { met?: boolean; pre?: boolean };
  actMs?: number;
  settleMs?: number;
  waitMs?: number;
  sleepMs?: number;
  ocrMs?: number;
}

/** The steps' results stand in `steps`, as far as they were carried out; the rest is the reading afterwards. */
export interface PhoneActed extends PhoneSnap {
  steps: PhoneStepResult[];
}

export type PhoneClock =
  /** `days`: 1 to 7 from Sunday on, for an alarm that repeats. */
  | { kind: 'alarm'; hour: number; minute: number; label?: string; days?: number[] }
  | { kind: 'timer'; seconds: number; label?: string }
  /** Times in milliseconds since the epoch. */
  | { kind: 'event'; title: string; start: number; end?: number; place?: string; allDay?: true };

export interface PhoneStatus {
  supported: boolean;
  /** The accessibility service is on. */
  a11y: boolean;
  helper: boolean;
  helperState?: string;
  /** Below 0 while no background screen is set up. */
  display: number;
  /** How much the phone can do: 2 shares texts, 3 sets clocks. */
  act?: number;
  /** Several background screens run at once. */
  screens?: number;
  maker?: string;
  /** `denied`: the system lets nobody simulate taps. */
  inject?: string;
}

export interface PhoneEnsured {
  ok: boolean;
  reason?: string;
  helper?: string;
  a11y?: string;
  act?: number;
  maker?: string;
  screens?: number;
  inject?: string;
  /** Changes with each start of the helper. */
  epoch?: number;
  display?: number;
}

export interface PhoneScreen {
  w: number;
  h: number;
  /** What is wrong with the background screen. */
  diag?: string;
}

export interface PhoneObserve {
  shot?: boolean;
  maxW?: number;
  /** Also recognises texts in the picture. */
  ocr?: boolean;
  /** False: the picture alone. */
  tree?: boolean;
}

/** Says whose background screen is meant, where the phone has several. */
export interface OfLane {
  lane?: string;
}

/** The phone's sixteen operations. Each fails with an error whose message names the cause. */
export interface PhoneNative {
  status(of: OfLane): Promise<PhoneStatus>;
  wireless(of: OfLane): Promise<{ paired: boolean }>;
  startHelper(of: OfLane): Promise<unknown>;
  /** Older phones refuse it. */
  ensure?(limits: OfLane & { helperMs: number; a11yMs: number }): Promise<PhoneEnsured>;
  /** Sets up the caller's background screen. */
  prepare(of: OfLane): Promise<PhoneScreen>;
  apps(of: OfLane): Promise<PhoneApp[]>;
  launch(app: OfLane & { pkg: string; resume?: true }): Promise<PhoneSnap>;
  share(text: OfLane & { pkg: string; text: string }): Promise<PhoneSnap>;
  clock?(entry: OfLane & PhoneClock): Promise<{ pkg?: string; screen?: PhoneSnap }>;
  observe(wish: OfLane & PhoneObserve): Promise<PhoneSnap>;
  act(steps: OfLane & { gen: number; steps: PhoneNativeStep[] }): Promise<PhoneActed>;
  /** Moves the app onto the screen that the user looks at. */
  handOver(of: OfLane): Promise<{ task: unknown }>;
  takeBack(app: OfLane & { task: unknown }): Promise<PhoneSnap>;
  cancel?(of: OfLane): Promise<unknown>;
  /** Lets `act` stop after its current step. */
  interrupt(of: OfLane): Promise<unknown>;
  release(of: OfLane): Promise<unknown>;
}
