import { type FakeModel, type ModelRequest, type Reply, textOf } from '../harness/fake-model.ts';

export const call = (name: string, args: object, id?: string): Reply => ({ tools: [{ name, args, id }] });

export const isSubagent = ({ system }: ModelRequest): boolean => /# (You are a subagent|你是子 agent)/.test(system);

/** The first line of a subagent's task; `main` for the conversation itself. */
export const taskOf = (request: ModelRequest): string =>
  isSubagent(request) ? textOf(request.body.messages[1]!).split('\n')[0]! : 'main';

/** Gives each agent its own replies, in whatever order the agents ask. */
export function playParts(model: FakeModel, parts: Record<string, (string | Reply)[]>): void {
  model.always(
    (request) => parts[taskOf(request)]?.shift() ?? { error: { status: 400, message: 'No reply is scripted' } },
  );
}
