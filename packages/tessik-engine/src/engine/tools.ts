import { REFUSALS, type ToolSpec } from '@lumivane/core/music';
import Type, { type Static, type TSchema } from 'typebox';
import { Compile, type Validator } from 'typebox/compile';
import type { Song, Tool, ToolCall } from './contract.ts';
import { refusal } from './refusal.ts';

export type Fields = Record<string, TSchema>;

interface Declaration<F extends Fields> extends Omit<ToolSpec, 'parameters'> {
  fields: F;
  run(song: Song, args: Static<Type.TObject<F>>, call: ToolCall): Promise<unknown> | unknown;
}

/** A tool whose arguments are checked against its own description before it runs. */
export function toolOf<F extends Fields>({ fields, run, ...spec }: Declaration<F>): Tool {
  const parameters = Type.Object(fields);
  let validator: Validator | undefined;
  return {
    spec: { ...spec, parameters: parameters as unknown as Record<string, unknown> },
    run(song, args, call) {
      validator ??= Compile(parameters);
      if (!validator.Check(args)) {
        const [fault] = validator.Errors(args);
        const what = `${spec.name}${fault.instancePath}: ${fault.message}`;
        throw refusal(REFUSALS.badRequest, `工具的参数不对：${what}`, `Wrong argument: ${what}`);
      }
      return run(song, args as never, call);
    },
  };
}
