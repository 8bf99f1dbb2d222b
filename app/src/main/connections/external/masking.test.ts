import { expect, test } from 'vitest'
import { keyMask, maskAddress, maskCommandLine, OutputMask, withoutPrintedKeys } from './masking'

test.each([
  [{ headers: { Authorization: 'Bearer abc-12345678' } }, 'Bearer abc-12345678, abc-12345678', '***, ***'],
  [{ headers: { 'X-Tenant': 'construction' } }, 'construction', 'construction'],
  [{ env: { API_KEY: 'abc/12345678', MAX_TOKENS: '1000000000' } }, 'abc%2F12345678 1000000000', '*** 1000000000'],
  [
    { env: { GITLAB: 'glpat-12345678', KEY: '/home/me/keys.pem' } },
    'glpat-12345678 /home/me/keys.pem',
    '*** /home/me/keys.pem',
  ],
  [
    { args: ['--token', 'abcd1234', '--root', '/srv/docs', '--api-key=efgh5678'] },
    'abcd1234 /srv/docs efgh5678',
    '*** /srv/docs ***',
  ],
  [{ args: ['-e', 'DB_PASSWORD=abcd1234', '--header', 'X-Key: efgh5678'] }, 'abcd1234 efgh5678', '*** ***'],
  [{ args: ['postgres://postgres:abcd%401234@db/tenders'] }, 'postgres abcd@1234 tenders', 'postgres *** tenders'],
  [
    { env: { HEADERS: '{"Authorization":"Bearer abcd1234","Version":"2022-06-28"}' } },
    'abcd1234 2022-06-28',
    '*** 2022-06-28',
  ],
  [{ url: 'http://h/mcp?key=abcd1234&project=bridge-17' }, 'abcd1234 bridge-17', '*** bridge-17'],
  [{ url: 'http://%zz:abcd1234@h/' }, 'abcd1234', '***'],
  [
    { url: 'https://h/projects/3f2a77c1-9d04-4f6e-8b11-0c5d2e7a9f10/s/Zk4Qm81xTt0RbW9sLp/mcp' },
    'Zk4Qm81xTt0RbW9sLp 3f2a77c1-9d04-4f6e-8b11-0c5d2e7a9f10',
    '*** 3f2a77c1-9d04-4f6e-8b11-0c5d2e7a9f10',
  ],
])('of %j only the keys are masked in an answer', (given, answer, masked) => {
  expect(keyMask(given)({ [answer]: [answer, 1, null] })).toEqual({ [masked]: [masked, 1, null] })
})

test.each([
  ['https://me:abcd1234@h/v1?key=abcd1234&a=', 'https://***@h/v1?key=***&a=***'],
  ['https://h/sk-abcd1234/mcp', 'https://h/***/mcp'],
  ['https://h/api/token/abcd-efgh', 'https://h/api/token/***'],
  ['https://h/s/Zk4Qm81xTt0RbW9sLp?a=1', 'https://h/s/***?a=***'],
  [
    'https://h/deployments/gpt-4o-mini-2024-07-18/constructionstandards2024',
    'https://h/deployments/gpt-4o-mini-2024-07-18/constructionstandards2024',
  ],
])('%s is shown without its keys', (address, shown) => {
  expect(maskAddress(address)).toBe(shown)
})

test.each([
  ['Invalid token: abcd1234', 'Invalid token: ***'],
  ["KeyError: 'API_KEY' is missing", "KeyError: 'API_KEY' is missing"],
  ['{"apiKey":"abcd1234","port":8080}', '{"apiKey":"***","port":8080}'],
  ['DB_PASSWORD=abcd1234 host=db', 'DB_PASSWORD=*** host=db'],
  ['Authorization: Bearer abcd1234', 'Authorization: Bearer ***'],
  ['refused (postgres://me:abcd1234@db/x)', 'refused (postgres://***@db/x)'],
  ["with 'sk-abcd1234'", "with '***'"],
  ['given efgh5678, in /srv/docs', 'given ***, in /srv/docs'],
])('of the last words "%s" the keys are masked, whoever has given them', (printed, shown) => {
  expect(withoutPrintedKeys({ env: { TOKEN: 'efgh5678' } }, printed)).toBe(shown)
})

test('no key shows in what a plug-in prints, wherever its pieces end', () => {
  const env = { FIRST: 'abcd1234', LONGER: 'abcd12345678', OTHER: 'efgh5678' }
  const printed = 'abcd12345678, abcd1234, efgh5678 and abcd'
  for (let cut = 0; cut <= printed.length; cut++) {
    const mask = new OutputMask({ env })
    expect(mask.take(printed.slice(0, cut)) + mask.take(printed.slice(cut)) + mask.rest()).toBe(
      '***, ***, *** and abcd',
    )
  }
})

test.each([
  [['--token', 'QWxhZGRpbg=='], '--token ***'],
  [['--token=/ab+cd12'], '--token=***'],
  [['PASSWORD=PASS'], 'PASSWORD=***'],
  [['--header', 'Authorization: Bearer abcd'], '--header Authorization:***'],
  [['--root', '/srv/docs', 'https://me:abcd@h/v1'], '--root /srv/docs https://***@h/v1'],
])('of the command line %j no key shows, whatever it looks like', (words, shown) => {
  expect(maskCommandLine(words)).toBe(shown)
})
