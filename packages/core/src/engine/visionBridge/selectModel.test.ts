/*
 * Checks which model is chosen to describe images for a main model called `main` that is signed in
 * with `openai`. Each row gives the candidates, the endpoint of the conversation and the expected
 * id, or undefined when none may be used.
 */
import { expect, test } from 'vitest';
import type { AvailableModel } from '../../models/modelRegistry.ts';
import { selectVisionBridgeModel } from './selectModel.ts';

const A = 'https://a.example/v1';
const B = 'https://b.example/v1';
/**
 * By default a candidate takes images and shares the sign-in, so only its id and endpoint decide
 * unless a row says otherwise.
 */
const entry = (
  id: string,
  baseUrl: string,
  more: Partial<AvailableModel> = {},
): AvailableModel => ({
  id,
  label: id,
  authType: 'openai',
  baseUrl,
  isVision: true,
  ...more,
});

test.each([
  [
    'the first on the same endpoint',
    [entry('far', B), entry('near', A), entry('next', A)],
    A,
    'near',
  ],
  ['none on another endpoint, though signed in the same way', [entry('far', B)], A, undefined],
  ['the same way to sign in when there is no endpoint', [entry('far', B)], undefined, 'far'],
  ['never the main model', [entry('main', A)], A, undefined],
  ['none that takes only text', [entry('blind', A, { isVision: false })], A, undefined],
  ['none that a request could not name', [entry('twice', A), entry('twice', B)], A, undefined],
  [
    'one that is known to take images',
    [entry('eye', A, { isVision: false, modalities: { image: true } })],
    A,
    'eye',
  ],
])('%s', (_name, models, baseUrl, id) => {
  expect(selectVisionBridgeModel('main', models, 'openai', baseUrl)?.id).toBe(id);
});
