// Stands in for the user's browser: node browser.mjs <address>. Follows every redirect, as a page that
// needs no click.
await fetch(process.argv.at(-1) ?? '');
