export default {
  浏览器预览书库: 'Browser preview library',
} satisfies Record<string, string>;
