import type { MakePart } from '../engine/index.ts';
import { writeStep } from './step.ts';

/** Notes that are written step by step. */
export const makeKeyboard: MakePart = (context) => ({
  methods: {
    'midi.step': ({ project, args, actor }) => {
      const label = context.lang() === 'zh' ? '步进输入' : 'Step input';
      return writeStep(context.songs.get(project), args, { actor, label });
    },
  },
});
