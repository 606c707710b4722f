// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest';
import { holdPage } from './layers.ts';

test.each([
  ['on the page itself asks about its unsaved work', '/product/create', 1],
  ['beyond the page asks nothing, and so takes no second step', '/products', 0],
])('a step back that ends %s', (_, address, questions) => {
  history.replaceState({}, '', '/product/create');
  const ask = vi.fn();
  onTestFinished(holdPage(ask));
  // Stands in for the step back: the state `{}` lacks the mark that `holdPage` pushed, and only an
  // address equal to the marked one counts as the spare entry used up.
  history.replaceState({}, '', address);
  window.dispatchEvent(new PopStateEvent('popstate'));
  expect(ask).toHaveBeenCalledTimes(questions);
});
