/*
 * Gives requests about an open project typed methods, which pack their arguments into a parameter
 * object and pass it, under a fixed method name, to the one abstract `call`, some of them by way
 * of `stage`. A subclass supplies `call` and the project with it, which is why `ProjectParams`
 * leaves that out. The methods are fields holding arrow functions, so they keep their `this` when
 * handed on by themselves. Nothing is caught or stored here: a rejection of `call` reaches the
 * asker, and the ids of runs and rounds stay with the caller.
 */
import type {
  AutoFeed,
  AutoRunConfig,
  CallRecord,
  ExportOptions,
  MixGoals,
  Params,
  StageAction,
  StageBeginOptions,
  StagePolicy,
  StageStatus,
} from '@lumivane/core/music';
import type { AnyMethod, CallOptions, ParamsOf, ResultOf } from './methods.ts';

/** Parameters without the project, which the client adds. */
export type ProjectParams<M extends AnyMethod> = Omit<ParamsOf<M>, 'project'>;

type Fields = Record<string, unknown>;
type Region = [number, number] | null;
/**
 * What is left of a method's parameters once those in `Known` have become arguments of their own,
 * all of it optional. For `audition` these are `track` and `midiPitch`, so its options have no
 * such fields.
 */
type Options<M extends AnyMethod, Known extends string> = Partial<Omit<ProjectParams<M>, Known>>;

export interface ToolOptions extends CallOptions {
  actor?: string;
  /** The tool may only name files of the project. */
  confinePaths?: boolean;
}

/** What can be asked of the engine about one open project. */
export abstract class ProjectRequests {
  abstract call<M extends AnyMethod>(method: M, params: ProjectParams<M>, options?: CallOptions): Promise<ResultOf<M>>;

  /**
   * The options part ways here: `actor` and `confinePaths` travel as parameters, while the rest,
   * such as `signal`, steers the call itself. A false `confinePaths` is left out altogether: `{
   * actor: 'a', confinePaths: false, signal }` sends `name`, `args` and `actor`, with `{ signal }`
   * as the options.
   */
  tool = (name: string, args: Fields, { actor, confinePaths, ...options }: ToolOptions = {}) =>
    this.call('project.tool', { name, args, actor, ...(confinePaths && { confinePaths }) }, options);

  save = () => this.call('project.save', {});
  saveCopy = (path: string) => this.call('project.saveCopy', { path });
  view = (level?: 'L0', scope?: Params<'project.view'>['scope']) => this.call('project.view', { level, scope });
  snapshot = (version?: number) => this.call('project.snapshot', { version, packed: true });
  notesSnapshot = () => this.call('project.snapshot', { packed: true, notes: true });
  history = () => this.call('project.history', {});
  /**
   * Without `trackIds` the key is absent, not undefined. An empty list counts as given and is sent
   * as it is.
   */
  audioTransients = (trackIds?: string[]) => this.call('project.audioTransients', { ...(trackIds && { trackIds }) });
  importUstx = (path: string, actor?: string) => this.call('project.importUstx', { path, actor });
  lintLyrics = (track: string, bars?: [number, number], lang?: string) =>
    this.call('project.lintLyrics', { track, bars, lang });
  fillPhonemes = (track: string) => this.call('project.fillPhonemes', { track });
  splitLyrics = (text: string, lang?: string) => this.call('lyrics.split', { text, lang });
  noteNames = (track: string) => this.call('instrument.noteNames', { track });
  listAssets = (args: Params<'assets.list'>['args'] = {}, options?: CallOptions) =>
    this.call('assets.list', { args }, options);
  pluginStatus = () => this.call('plugins.status', {});
  automatableParams = (strip: string) => this.call('params.automatable', { strip });

  play = () => this.call('transport.play', {});
  stop = () => this.call('transport.stop', {});
  transportState = () => this.call('transport.state', {});
  seekSample = (sample: number) => this.call('transport.seekSample', { sample });
  seekTick = (tick: number) => this.call('transport.seekTick', { tick });
  seekBar = (bar: number) => this.call('transport.seekBar', { bar });
  setLoopBars = (region: Region) => this.call('transport.setLoopBars', { region });
  setLoopTicks = (region: Region) => this.call('transport.setLoopTicks', { region });
  setMetronome = (on: boolean, gainDb?: number) => this.call('transport.setMetronome', { on, gainDb });
  setOutputGain = (db: number) => this.call('transport.setOutputGain', { db });
  /** Lets a strip sound with other values until its next edit. */
  previewStrip = (strip: string, values: Options<'transport.previewStrip', 'strip'>) =>
    this.call('transport.previewStrip', { strip, ...values });
  waitLive = (timeoutMs: number) => this.call('transport.waitLive', { timeoutMs });
  audition = (track: string, midiPitch: number, options?: Options<'transport.audition', 'track' | 'midiPitch'>) =>
    this.call('transport.audition', { track, midiPitch, ...options });

  /**
   * Two sets of options meet here: `settings` becomes the parameter called `options`, and the
   * argument called `options` goes to `call`.
   */
  exportMix = (path: string, settings?: ExportOptions, options?: CallOptions) =>
    this.call('export.mix', { path, options: settings }, options);
  exportMidi = (path: string, options?: CallOptions) => this.call('export.midi', { path }, options);
  exportUstx = (path: string, options?: CallOptions) => this.call('export.ustx', { path }, options);
  exportDawproject = (path: string, options?: CallOptions) => this.call('export.dawproject', { path }, options);
  exportCredits = (path: string, lang?: string, options?: CallOptions) =>
    this.call('export.credits', { path, lang }, options);

  /**
   * The cast switches off the check of the fields against `StageAction`, so a misspelt field in
   * one of the methods below still compiles. `actor` goes beside `args`, not into it.
   */
  stage = (args: { action: string } & Fields, actor?: string) =>
    this.call('agent.stage', { args: args as unknown as StageAction, actor });
  stageStatus = async () => (await this.stage({ action: 'status' })) as unknown as StageStatus;
  /**
   * `??` acts before `String`, so a missing prompt gives an empty text and not the word
   * "undefined".
   */
  stagePrompt = async (lang?: string): Promise<string> =>
    String((await this.stage({ action: 'prompt', lang })).prompt ?? '');
  setPolicy = (fields: Partial<StagePolicy>) => this.stage({ action: 'set_policy', ...fields });
  mixHandbook = (topic?: string, lang?: string, actor?: string) =>
    this.stage({ action: 'mix_handbook', topic, lang }, actor);
  setReferenceGoals = (fields: MixGoals) => this.stage({ action: 'set_reference_goals', ...fields });
  takeOver = (stage: string, reason?: string) => this.stage({ action: 'take_over', stage, reason });
  conclude = (verdict: string, note: string, actor?: string, extra?: { regressionNote?: string }) =>
    this.stage({ action: 'conclude', verdict, note, ...extra }, actor);
  arbitrate = (decision: 'accept' | 'reject', reason?: string) => this.stage({ action: 'arbitrate', decision, reason });
  /**
   * The spread follows the action, so `fields` must hold no `action` of its own: it would take the
   * place of 'hand_back'.
   */
  handBack = (fields?: Fields) => this.stage({ action: 'hand_back', ...fields });

  stageBegin = (params: StageBeginOptions) => this.call('agent.stageBegin', params);
  compactL0 = (params: { lean?: boolean }) => this.call('agent.compactL0', params);
  /**
   * `extra` is spread flat beside `calls`; when it is left out, neither `text` nor `reset` is
   * among the parameters.
   */
  roundEnd = (stage: string, roundId: string, calls: CallRecord[], extra?: { text?: string; reset?: boolean }) =>
    this.call('agent.roundEnd', { stage, roundId, calls, ...extra });
  harnessRunOpen = (params: AutoRunConfig) => this.call('agent.harnessRunOpen', params);
  harnessNext = (runId: string) => this.call('agent.harnessNext', { runId });
  harnessFeed = (runId: string, fields: AutoFeed) => this.call('agent.harnessFeed', { runId, ...fields });
  harnessClose = (runId: string) => this.call('agent.harnessClose', { runId });
}
