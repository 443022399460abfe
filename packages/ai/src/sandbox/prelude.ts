/** The script's vocabulary. It runs inside the sandbox: given `send`, it gives the function that takes messages in. */
export const PRELUDE = `(send) => {
  const AsyncFunction = (async () => {}).constructor;
  const waiting = new Map();
  let lastId = 0;
  let currentPhase;
  let saved;

  const post = (t, text, more) => send(JSON.stringify({ t, text, ...more }));
  const show = (value) => (typeof value === 'string' ? value : (JSON.stringify(value, null, 1) ?? '')).slice(0, 100000);
  // The engine throws null when it has no room left even for an error.
  const describe = (error) => (error === null ? 'out of memory' : error instanceof Error ? String(error) : show(error));

  class AgentError extends Error {
    name = 'AgentError';
  }

  async function agent(prompt, options = {}) {
    if (typeof prompt !== 'string' || !prompt.trim()) throw new TypeError('agent() needs a prompt text');
    const id = ++lastId;
    post('agent', prompt, { id, options: { phase: currentPhase, ...options } });
    return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
  }

  async function orNull(job) {
    try {
      return await (typeof job === 'function' ? job() : job);
    } catch (error) {
      if (!(error instanceof AgentError)) post('problem', describe(error));
      return null;
    }
  }

  const parallel = (jobs) => Promise.all(jobs.map(orNull));

  const pipeline = (items, ...stages) =>
    parallel(
      items.map((item, index) => async () => {
        let value = item;
        for (const stage of stages) value = await stage(value, item, index);
        return value;
      }),
    );

  function phase(title) {
    currentPhase = String(title);
    post('phase', currentPhase);
  }

  const log = (...parts) => post('log', parts.map(show).join(' ').slice(0, 1000));
  const run = async (script, args) => new AsyncFunction('args', script)(args);

  async function workflow(name, args) {
    if (!saved.has(name)) throw new Error("workflow() takes a saved script's name, written out in quotes: " + name);
    return run(saved.get(name), args);
  }

  Object.assign(globalThis, { agent, parallel, pipeline, phase, log, workflow });
  globalThis.console = { log, info: log, warn: log, error: log };

  return (json) => {
    const message = JSON.parse(json);
    if (message.t === 'run') {
      saved = new Map(Object.entries(message.saved));
      run(message.script, message.args)
        .then((result) => post('done', show(result)))
        .catch((error) => post('error', describe(error)));
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error === undefined) call.resolve(message.value);
    else call.reject(new AgentError(message.error));
  };
}`;
