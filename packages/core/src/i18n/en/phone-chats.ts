/**
 * Gives the English for a single Chinese message, which asks for an update on the computer; the
 * Chinese text itself is the key.
 */
export default {
  '电脑端 Lumivane 需要更新': 'Lumivane on the computer needs an update',
};
