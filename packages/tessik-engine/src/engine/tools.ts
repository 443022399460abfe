import { MUSIC_TOOL_LABELS, type MusicToolName, type ToolSpec } from '@lumivane/core/music';
import Type, { type Static, type TSchema } from 'typebox';
import { checkerOf } from './arguments.ts';
import type { Song, Tool, ToolCall } from './contract.ts';

export type Fields = Record<string, TSchema>;

interface Declaration<F extends Fields> extends Omit<ToolSpec, 'name' | 'label' | 'parameters'> {
  /** Its label stands in core/music, where those find it who show what was called. */
  name: MusicToolName;
  fields: F;
  run(song: Song, args: Static<Type.TObject<F>>, call: ToolCall): Promise<unknown> | unknown;
}

/** A tool whose arguments are checked against its own description before it runs. */
export function toolOf<F extends Fields>({ fields, run, ...spec }: Declaration<F>): Tool {
  const parameters = Type.Object(fields);
  const check = checkerOf(spec.name, parameters);
  return {
    spec: {
      ...spec,
      label: MUSIC_TOOL_LABELS[spec.name],
      parameters: parameters as unknown as Record<string, unknown>,
    },
    run(song, args, call) {
      check(args);
      return run(song, args as never, call);
    },
  };
}
