/*
 * Starts the page: connecting runs alongside and is not awaited, while drawing waits for the
 * language, so that the first texts can already be in it.
 */
import { render } from 'preact';
import { App } from './app/App.tsx';
import { keepAboveKeyboard } from './app/keyboardRoom.ts';
import { speakUsersLanguage } from './app/language.ts';
import { Shell } from './app/shell.ts';
import { answerOtherTabs, takeTokenFromAddress } from './app/token.ts';

takeTokenFromAddress();
answerOtherTabs();
keepAboveKeyboard();
const shell = new Shell();
void shell.link.connect();
await speakUsersLanguage();
const root = document.getElementById('root');
if (root) render(<App shell={shell} />, root);
