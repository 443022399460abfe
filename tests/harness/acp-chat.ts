import type { TestContext } from 'vitest';
import { AGY_SPEC } from '../../src/main/corvash/acp/index.ts';
import { type AcpAgent, type AgentScript, acpAgent } from './acp-agent.ts';
import { acpShell, openShellChat, type ShellUnderTest } from './shell-chat.ts';

type Options = Parameters<typeof openShellChat>[2] & { spec?: typeof AGY_SPEC };

/** A chat on the stand-in agent, without the application. Its model says "Fine" unless it is told otherwise. */
export async function openAcpChat(test: TestContext, script: AgentScript = {}, options: Options = {}) {
  let agent!: AcpAgent;
  const connect: ShellUnderTest['connect'] = (model) => {
    agent = acpAgent(test, model, script);
    return agent.env;
  };
  const chat = await openShellChat(test, { ...acpShell(options.spec ?? AGY_SPEC), connect }, options);
  chat.model.always('Fine');
  let seen = 0;
  /** What it was sent since the last call, each with the value that it sets. */
  function sent(): string[] {
    const all = agent.heard().map(({ method, params }) => {
      const value = params.modeId ?? params.modelId ?? params.methodId ?? params.value ?? '';
      return `${method!.replace('session/', '')} ${value}`.trim();
    });
    const news = all.slice(seen);
    seen = all.length;
    return news;
  }
  return { ...chat, agent, sent };
}
