/*
 * Joins the parts into one engine: their tools go into one registry and their methods into one
 * table by name. A request gets a number and an `AbortController`, waits for a microtask and for
 * its song if that is still being read, then runs its handler, and what the handler returns or
 * throws becomes a `Reply`. Requests share the table of running handles, the language and the
 * `stopping` flag. The document is made before the other parts, since their context carries its
 * songs, and is shut down after them.
 */
import {
  DEFAULT_PPQ,
  type EngineEvent,
  type Issue,
  type PatchEvent,
  REFUSALS,
  type Reply,
  type ToolSpec,
  type ToolSpecs,
} from '@lumivane/core/music';
import { isAgent, rememberServers, toolArguments } from './confine.ts';
import type {
  Call,
  Context,
  CreateEngine,
  Engine,
  EnginePorts,
  MakeDocument,
  MakePart,
  Methods,
  Part,
  Tool,
  ToolRun,
  Tools,
} from './contract.ts';
import { errorRecord, refusal } from './refusal.ts';

const VERSION = '0.1.0';

type Handler = (params: object, call: Call) => unknown;

const isWithBytes = (answer: unknown): answer is { result: unknown; bin: Uint8Array } =>
  typeof answer === 'object' && answer !== null && 'bin' in answer && answer.bin instanceof Uint8Array;

const hasIssues = (reply: unknown): reply is { issues: Issue[] } =>
  typeof reply === 'object' && reply !== null && 'issues' in reply && Array.isArray(reply.issues);

/** The tools of all parts, which the parts themselves may use once all are made. */
function joinTools(contextOf: () => Context) {
  // Finds shown tools and agents' tools alike by name; the two lists below only decide which specs
  // are told to whom.
  const tools = new Map<string, Tool>();
  const shown: ToolSpec[] = [];
  const forAgents: ToolSpec[] = [];
  const listeners = new Set<(run: ToolRun) => void>();
  const remarking: NonNullable<Part['remarksOn']>[] = [];
  const joined: Tools = {
    specs: () => shown,
    agentSpecs: () => forAgents,
    async run({ project, name, args, actor = 'human', confinePaths = false }, call) {
      const context = contextOf();
      const song = context.songs.get(project);
      const tool = tools.get(name);
      if (!tool)
        throw refusal(REFUSALS.notAvailable, `引擎没有这个工具：${name}`, `The engine doesn't have this tool: ${name}`);
      const checked = toolArguments(tool.spec, args ?? {}, song, { actor, confinePaths, context });
      // Read before the tool runs, so that comparing it with the song's version at the end tells
      // whether the song was edited.
      const { version } = song;
      const changes: PatchEvent[] = [];
      // For a human the list of changes stays empty, and so no remarks are asked for below.
      const stop = isAgent(actor) ? song.onChange((change) => changes.push(change)) : undefined;
      let reply: unknown;
      try {
        reply = await tool.run(song, checked, { ...call, actor, label: tool.spec.label[context.lang()] });
      } finally {
        // Ends the listening when the tool throws, too; the error then passes on, and no `onRun`
        // listener hears of that run.
        stop?.();
      }
      // Remarks need both a change and a reply with a list of issues. The tool's own issues stay
      // in front: with one of its own and two parts that remark nothing and twice, the reply ends
      // up with three.
      if (changes.length > 0 && hasIssues(reply)) {
        const remarks = await Promise.all(remarking.map((remarksOn) => remarksOn(song, changes)));
        reply = { ...reply, issues: [...reply.issues, ...remarks.flat()] };
      }
      for (const listener of listeners) listener({ song, name, actor, reply, edited: song.version !== version });
      return reply;
    },
    onRun: (listener) => void listeners.add(listener),
  };
  function add({ tools: own = [], agentTools = [], remarksOn }: Part): void {
    if (remarksOn) remarking.push(remarksOn);
    for (const tool of [...own, ...agentTools]) tools.set(tool.spec.name, tool);
    shown.push(...own.map(({ spec }) => spec));
    forAgents.push(...agentTools.map(({ spec }) => spec));
  }
  return { joined, add };
}

export function toolSpecsOf(specs: ToolSpec[]): ToolSpecs {
  const categories: ToolSpecs['categories'] = { read: [], edit: [], heavy: [] };
  for (const { category, name } of specs) categories[category].push(name);
  return { tools: specs, categories };
}

/** Joins the parts to an engine. What it says that it can do is made from what they have. */
export const engineOf =
  (makeDocument: MakeDocument, makeParts: MakePart[]): CreateEngine =>
  (options, given): Engine => {
    const listeners = new Set<(event: EngineEvent) => void>();
    const ports: EnginePorts = {
      ...given,
      emit(event, bin) {
        given.emit(event, bin);
        // Goes through a copy, so that a listener added during an event hears only the next one.
        for (const listener of [...listeners]) listener(event);
      },
    };
    const onEvent = (listener: (event: EngineEvent) => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    };
    rememberServers(given.cacheFolder);
    let lang = options.lang ?? 'zh';
    const clockMs = () => performance.timeOrigin + performance.now();
    const base = { options, ports, clockMs, lang: () => lang };
    const document = makeDocument(base);
    // `context` is declared just after this and holds `tools` itself. The function reads it only
    // when a tool runs, and by then it is set.
    const { joined: tools, add } = joinTools(() => context);
    const context: Context = { ...base, onEvent, tools, songs: document.songs };
    const parts: Part[] = [document, ...makeParts.map((make) => make(context))];
    // Tools are added only after all parts are made, so a part that asks for `tools.specs()` while
    // it is being made gets an empty list.
    for (const part of parts) add(part);

    const own: Methods = {
      'engine.setLang': (params) => {
        // Anything but `en` becomes Chinese. The parts read this variable through `lang()`, so
        // they see the change at once.
        lang = params.lang === 'en' ? 'en' : 'zh';
        return {};
      },
      'engine.toolSpecs': () => toolSpecsOf(tools.specs()),
      'project.tool': tools.run,
    };
    const methods = new Map<string, Handler>();
    methods.set('host.ping', () => ({ clockMs: clockMs() }));
    for (const part of [own, ...parts.map((one) => one.methods)])
      for (const [name, handler] of Object.entries(part)) methods.set(name, handler as Handler);

    const running = new Map<number, AbortController>();
    let last = 0;
    let stopping = false;

    const answered = (answer: unknown): Reply =>
      isWithBytes(answer) ? { ok: true, ...answer } : { ok: true, result: answer };

    function refused(error: unknown, method: string, signal: AbortSignal): Reply {
      const cancelled = refusal(REFUSALS.cancelled, '已取消', 'Cancelled');
      // After a cancel the signal decides, whatever the handler threw: an abort error from a
      // library is answered as cancelled as well.
      const record = errorRecord(signal.aborted ? cancelled : error, lang);
      // Refusals are expected and go only to the client; an error without a code of its own also
      // leaves its stack in the log.
      if (record.code === 'engine.failed')
        ports.log(`${method}: ${error instanceof Error ? error.stack : String(error)}`);
      return { ok: false, error: record };
    }

    /** What can be answered at once is, so that no later request changes what the answer shows. */
    function run(handle: number, method: string, params: object, signal: AbortSignal): Reply | Promise<Reply> {
      const progress: Call['progress'] = (fraction, text, outline) => {
        // `finish` removes the handle before it replies, so progress that comes after the answer
        // is dropped.
        if (!running.has(handle)) return;
        ports.emit({ ev: 'progress', id: handle, fraction, ...(text && { text }), ...(outline && { outline }) });
      };
      const { project = '' } = (params ?? {}) as { project?: string };
      const reading = document.songs.whenRead(project);
      // Starts over once the song is read, so a request that waited while the engine began to
      // close meets the `stopping` check below.
      if (reading) return reading.then(() => run(handle, method, params, signal));
      try {
        const handler = methods.get(method);
        if (!handler) throw refusal(REFUSALS.badRequest, `没有这个方法：${method}`, `unknown method: ${method}`);
        if (stopping) throw refusal(REFUSALS.cancelled, '引擎正在关闭', 'The engine is closing');
        const answer = handler(params ?? {}, { signal, progress });
        if (!(answer instanceof Promise)) return answered(answer);
        // The `catch` below sees only what the handler throws at once; a rejected promise is
        // turned into a reply here.
        return answer.then(answered, (error: unknown) => refused(error, method, signal));
      } catch (error) {
        return refused(error, method, signal);
      }
    }

    return {
      info: {
        version: VERSION,
        pid: process.pid,
        ppq: DEFAULT_PPQ,
        methods: [...methods.keys()],
        tools: tools.specs().map(({ name }) => name),
        features: ['toolSpecs', 'tool.confinePaths', ...parts.flatMap((part) => part.features ?? [])],
      },
      clockMs,
      request(method, params, reply) {
        const handle = ++last;
        const abort = new AbortController();
        // Entered before the microtask, so that the caller can cancel as soon as it has the
        // number.
        running.set(handle, abort);
        const finish = (answer: Reply) => {
          running.delete(handle);
          reply(answer);
        };
        // Even an unknown method is answered only after this function has returned.
        queueMicrotask(() => {
          const answer = run(handle, method, params, abort.signal);
          if (answer instanceof Promise) void answer.then(finish);
          else finish(answer);
        });
        return handle;
      },
      cancel(handle) {
        // Only signals: the entry stays until the handler settles, and a handler that finishes in
        // spite of it is still answered with its result. A number already answered does nothing.
        running.get(handle)?.abort();
      },
      shutdown(done) {
        if (stopping) return;
        stopping = true;
        for (const abort of running.values()) abort.abort();
        // What records puts its take into the song before the document is saved.
        const inOrder = async () => {
          // One part at a time, from the last to the first: document, A, B close as B, A,
          // document. A rejection is logged and the next part still gets its turn.
          for (const part of parts.toReversed())
            await part.shutdown?.().catch((error: unknown) => ports.log(`shutdown: ${String(error)}`));
        };
        void inOrder().then(done);
      },
    };
  };
