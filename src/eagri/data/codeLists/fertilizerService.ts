const SERVICE = 'RHN_GHN01D'

const nitrogenCategories = new Map([
  ['1', 'Nedusíkaté hnojivo'],
  ['2', 'Minerální hnojivo'],
  ['3', 'Hnojivo s rychle uvol. dusíkem'],
  ['4', 'Hnojivo s pomalu uvol. dusíkem'],
  ['5', 'Upravený kal'],
  ['6', 'Rostlinný zbytek'],
])

const registerKinds = new Map([
  ['HS', 'hnojiva statková'],
  ['HD', 'registrovaná hnojiva'],
  ['HM', 'hlavní hnojiva'],
  ['HO', 'odhlášená hnojiva'],
  ['HV', 'vzájemně uznaná'],
  ['HE', 'hnojiva ES'],
])

interface Reply {
  ResponseContent?: { RESPONSE?: unknown } | null
}

/** The ministry's service that hands out the register of fertilisers; its hosts are told by whoever calls it. */
export const RHN_GHN01D = {
  getWsdlUrl: (host: string): string => `https://${host}/ssl/nosso-app/EPO/WS/Online/vOKOsrv.aspx?SERVICEID=${SERVICE}`,

  /** The element `soapRequest`, attributes under `attributes`. */
  request: (namespaceHost: string) => ({
    soapRequest: {
      attributes: { vOKOid: SERVICE },
      'vOKO:RequestContent': {
        'rhn:REQUEST': {
          attributes: { 'xmlns:rhn': `http://${namespaceHost}/${SERVICE}` },
          'rhn:GETDATA': 1,
        },
      },
    },
  }),

  response:
    <R>(callback: (response: unknown) => R) =>
    (reply: Reply | null | undefined): R =>
      callback(reply?.ResponseContent?.RESPONSE ?? null),

  getKAT_NLabel: (code: string | number): string | undefined => nitrogenCategories.get(String(code)),
  getMDLabel: (code: string): string | undefined => registerKinds.get(code),
}
