export default {
  'Lumivane 工作屏': 'Lumivane Work Screen',
  '找不到电脑操作组件（agent-desktop）': 'The computer-use component (agent-desktop) is missing',
  电脑操作没有结果: 'Computer use returned nothing',
  系统里有残留的应用记录: 'The system has stale app records',
};
