/**
 * Gives English for three widget texts, keyed by their Chinese.
 */
export default {
  组件太大了: 'The widget is too large',
  读组件规范: 'Read the widget guide',
  显示组件: 'Show a widget',
};
