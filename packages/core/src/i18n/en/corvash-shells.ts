/**
 * Translates the notice that the Corvash shell is unavailable and the label for a shell's default.
 */
export default {
  '这台电脑上的 Corvash 外壳不可用': 'The Corvash shell is unavailable on this computer',
  外壳默认: 'The shell’s default',
};
