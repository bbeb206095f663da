/** Imported with `{ type: 'text' }`, for what the page needs only when a panel is open. */
declare module '*.css' {
  const text: string;
  export default text;
}
