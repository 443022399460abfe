/**
 * Maps the Chinese names of colours to their English ones.
 */
export default {
  黄: 'Yellow',
  橙: 'Orange',
  红: 'Red',
  粉: 'Pink',
  紫: 'Purple',
  蓝: 'Blue',
  青: 'Teal',
  绿: 'Green',
  灰: 'Grey',
} satisfies Record<string, string>;
