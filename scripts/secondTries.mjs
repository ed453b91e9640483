// Vitest counts a test that passed at its second try, but keeps quiet about the first. This tells what went wrong.

export default class SecondTries {
  /** @param {import("vitest/node").TestCase} test */
  onTestCaseResult(test) {
    if (!test.diagnostic()?.retryCount || !test.ok()) return;
    console.log(`\nPassed at its second try: ${test.module.relativeModuleId} > ${test.fullName}`);
    for (const error of test.result().errors ?? []) console.log(error.stack ?? error.message, error.diff ?? "");
  }
}
