/** A module as one script text, to be run in a page. */
declare module '*?script' {
  const text: string;
  export default text;
}
