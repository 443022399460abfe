import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermMode } from '@lumivane/core/channels';
import { type startFakeModel, textOf } from '../harness/fake-model.ts';
import type { startApplication } from '../harness/index.ts';

type Application = Awaited<ReturnType<typeof startApplication>>;
type Model = Awaited<ReturnType<typeof startFakeModel>>;

export const SID = '.vibe::library';

/** Gives the function that has the model call one tool in a turn of its own, and answers what the model is told. */
export function toolCaller(app: Application, model: Model, perm: PermMode = 'bypass') {
  const root = app.sandbox.home;
  return async (name: string, args: object = {}): Promise<string> => {
    model.reply({ tools: [{ name, args }] }, 'Done');
    await app.page.evaluate(
      async ({ sid, root, perm }) => {
        await window.kq.agent.reset(sid);
        await window.kq.agent.configure(sid, { root, perm });
        await window.kq.agent.prompt(sid, 'Go');
      },
      { sid: SID, root, perm },
    );
    return lastResult(model);
  };
}

export const lastResult = (model: Model): string =>
  textOf(model.requests.at(-1)!.body.messages.findLast(({ role }) => role === 'tool')!);

/** The sources, cards and maps on disk, by their paths. */
export function libraryFiles({ sandbox }: Application): Record<string, string> {
  const files = readdirSync(sandbox.library, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map(({ parentPath, name }) => join(parentPath, name).slice(sandbox.library.length + 1));
  const shown = paths.filter((path) => !/(^|\/)\./.test(path));
  return Object.fromEntries(shown.map((path) => [path, readFileSync(join(sandbox.library, path), 'latin1')]));
}
