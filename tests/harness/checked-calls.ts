// Reports each call of a window whose arguments are not of their types. The call itself goes on as ever.
import { inspect } from 'node:util';
import { wrapHandlers } from '@lumivane/runtime';
import { fitArguments } from '../../src/main/contract/shapes.ts';

function misfitOf(channel: string, args: unknown[]): number {
  const fitted = fitArguments(channel, args);
  if ('misfit' in fitted) return fitted.misfit;
  return fitted.args.findIndex((arg, at) => !Object.is(arg, args[at])) + 1;
}

wrapHandlers((channel, handler) => {
  // The runtime speaks with its own script in the page, and no feature does.
  if (channel.startsWith('runtime:')) return handler;
  return (sender, ...args) => {
    const at = misfitOf(channel, args);
    if (at > 0) process.send?.(`A window calls ${channel} with a wrong argument ${at}: ${inspect(args[at - 1])}`);
    return handler(sender, ...args);
  };
});
