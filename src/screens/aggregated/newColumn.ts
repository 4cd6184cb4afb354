/** What is asked of a column that an administrator adds. */
export const emptyColumn = () => ({
  column_key: '',
  column_label: '',
  category: 'CUSTOM',
  data_type: 'INTEGER',
  aggregation_fn: 'SUM',
  is_required: false,
  help_text: '',
})
export type NewColumn = ReturnType<typeof emptyColumn>
