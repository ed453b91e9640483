/** The agent's board tree. A failure has the agent's own message. */
export const dashboardTreeClient = withConsoleLines("[DashboardTree]", () => window.dashboardTreeAPI);

/** Brings in boards that somebody has shared. */
export const dashboardInstallClient = withConsoleLines("[DashboardInstall]", () => window.dashboardInstallAPI);

/** The same functions, each leaving one line in the console when it is called and one when it is done. */
function withConsoleLines<Api extends object>(tag: string, getApi: () => Api): Api {
  const get =
    (_: Api, name: string) =>
    async (params: object = {}) => {
      const line = `${tag} ${name}`;
      console.info(line, { params });
      try {
        const result: unknown = await Reflect.get(getApi() as object, name)(params);
        console.info(line, { params, result });
        return result;
      } catch (err) {
        console.error(`${line} error`, { params, err });
        throw err;
      }
    };
  return new Proxy({} as Api, { get });
}
