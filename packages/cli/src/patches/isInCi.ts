/**
 * Stands in the bundle for the toolkit's own check whether it runs in an automated build: there it
 * would draw nothing, while people do run `tarn` in terminals of such machines.
 */
export default false;
