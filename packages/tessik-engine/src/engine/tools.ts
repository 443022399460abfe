import { MUSIC_TOOL_LABELS, type MusicToolName, type MusicToolReplies, type ToolSpec } from '@lumivane/core/music';
import Type, { type Static, type TSchema } from 'typebox';
import { checkerOf } from './arguments.ts';
import { isAgent } from './confine.ts';
import type { Song, Tool, ToolCall } from './contract.ts';
import { Refusal } from './refusal.ts';
import { signatureOf } from './signature.ts';

export type Fields = Record<string, TSchema>;

/** What views read of the reply has its type in core/music. */
type Reply<Name> = Name extends keyof MusicToolReplies ? MusicToolReplies[Name] : unknown;

interface Declaration<Name extends MusicToolName, F extends Fields>
  extends Omit<ToolSpec, 'name' | 'label' | 'parameters'> {
  /** Its label stands in core/music, where those find it who show what was called. */
  name: Name;
  fields: F;
  run(song: Song, args: Static<Type.TObject<F>>, call: ToolCall): Promise<Reply<Name>> | Reply<Name>;
}

/** A refusal that also shows the whole shape: an agent may know the tool by its name only. */
function withShape(error: unknown, parameters: TSchema): unknown {
  if (!(error instanceof Refusal)) return error;
  const { code, texts, remarks } = error;
  const shape = signatureOf(parameters);
  return new Refusal(code, { zh: `${texts.zh}\n参数：${shape}`, en: `${texts.en}\nParameters: ${shape}` }, remarks);
}

/** A tool whose arguments are checked against its own description before it runs. */
export function toolOf<Name extends MusicToolName, F extends Fields>({
  fields,
  run,
  ...spec
}: Declaration<Name, F>): Tool {
  const parameters = Type.Object(fields);
  const check = checkerOf(spec.name, parameters);
  return {
    spec: {
      ...spec,
      label: MUSIC_TOOL_LABELS[spec.name],
      parameters: parameters as unknown as Record<string, unknown>,
    },
    run(song, args, call) {
      try {
        check(args);
      } catch (error) {
        throw isAgent(call.actor) ? withShape(error, parameters) : error;
      }
      return run(song, args as never, call);
    },
  };
}
