/**
 * Labels the clarity setting and its two directions, clearer and more tinted.
 */
export default {
  更通透: 'Clearer',
  更有色: 'More tinted',
  清透度: 'Clarity',
};
