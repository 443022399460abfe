/**
 * Gives the English label for viewing a diagram's source, keyed by its Chinese text.
 */
export default {
  查看源码: 'View source',
} satisfies Record<string, string>;
