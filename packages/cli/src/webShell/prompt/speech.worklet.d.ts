/** Where the built file lies, seen from the modules of the page. */
declare const path: string;
export default path;
