export default {
  只能看: 'View only',
  能操作: 'Can operate',
  能审批: 'Can approve',
};
