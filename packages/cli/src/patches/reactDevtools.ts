/**
 * Stands in the bundle for the developer tools of the interface's toolkit, which it would load when
 * somebody has the variable DEV set.
 */
export default { initialize() {}, connectToDevTools() {} };
